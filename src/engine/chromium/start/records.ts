import type { EngineRecord, TestSettings } from '../../contract.js';

export type RecordCall = (name: string, ...args: unknown[]) => void;

/** Notes calls for tests. Other processes live too long to keep them. */
export function createRecords(isTest: boolean): { records: EngineRecord[]; record: RecordCall } {
  const records: EngineRecord[] = [];
  return {
    records,
    record: (name, ...args) => {
      if (isTest) records.push({ name, args });
    },
  };
}

/** What holds until a test changes it: an unpacked build on one screen, without a key store. */
export function createTestSettings(resourcesPath: string): TestSettings {
  const area = { x: 0, y: 0, width: 1920, height: 1080 };
  return {
    isPackaged: false,
    resourcesPath,
    displays: [{ id: 1, bounds: area, workArea: { ...area }, scaleFactor: 1 }],
    ignoreResizes: false,
    removeChildView: 'works',
    debuggerTaken: false,
    misspelling: null,
    keyStore: false,
  };
}
