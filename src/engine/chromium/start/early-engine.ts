import type { Engine, EngineRecord, TestSettings } from '../../contract.js';
import { InstanceLock } from '../desktop/instance-lock.js';
import { PartitionFolders } from '../partition/partition-folders.js';
import type { Window } from '../window/window.js';
import { Application } from './app.js';
import { EngineStartError } from './browser-process.js';
import { endLaunched, type Launched, launch } from './launch.js';
import { childProcesses } from './process-memory.js';
import { createRecords, createTestSettings, type RecordCall } from './records.js';

export interface ChromiumEngineOptions {
  appPath: string;
  resourcesPath: string;
  version: string;
  userData: string;
  headless: boolean;
  /** Keeps records, and lets tests answer for the user. */
  isTest: boolean;
  /** Hears of what goes wrong inside; without it the process's own output does. */
  log?: (line: string) => void;
  /** Ends the process; tests that run the engine in their own process only note the code. */
  exit?: (code: number) => void;
}

/**
 * What the engine is before Chromium runs. It needs little code, so that Chromium can start while the rest of the shell
 * is still being loaded.
 */
export interface EarlyEngine extends Pick<Engine, 'crashReporter'> {
  readonly options: ChromiumEngineOptions;
  readonly app: Application;
  readonly settings: TestSettings;
  readonly records: EngineRecord[];
  readonly record: RecordCall;
  readonly windows: Set<Window>;
  /** Made at first use, when the folder of the user's data is settled. */
  folders(): PartitionFolders;
  processes(): { pid: number; type: string }[];
  /** Null when the start has failed, or the shell has ended before. */
  readonly launched: Promise<Launched | null>;
  /** Ends the process with a sentence for the user. */
  fail(message: string): void;
}

/** How long a quit waits for Chromium's start, in milliseconds. */
const START_PATIENCE = 5000;

/** Chromium starts when the caller's own turn is over, unless that has asked to quit. */
export function startEarlyEngine(options: ChromiumEngineOptions): EarlyEngine {
  const { records, record } = createRecords(options.isTest);
  const settings = createTestSettings(options.resourcesPath);
  const windows = new Set<Window>();
  let partitionFolders: PartitionFolders | null = null;
  let crashDumps: string | undefined;
  let running: Launched | null = null;

  const folders = () => {
    partitionFolders ??= new PartitionFolders(app.getPath('userData'));
    return partitionFolders;
  };
  const processes = () => [
    { pid: process.pid, type: 'Browser' },
    ...(running ? childProcesses(running.chromium.process.pid!) : []),
  ];
  const app = new Application({
    appPath: options.appPath,
    version: options.version,
    userData: options.userData,
    settings,
    lock: (folder) => new InstanceLock({ folder, argv: process.argv, cwd: process.cwd() }),
    record,
    windows,
    processes,
    exit: (code) => void end(code),
  });

  const quit = () => app.quit();
  const signals = ['SIGTERM', 'SIGINT', 'SIGHUP'] as const;
  for (const signal of signals) process.on(signal, quit);
  const end = async (code: number) => {
    // A Chromium that is still starting can't be told to end yet; one that hangs ends with this process.
    await Promise.race([launched, new Promise((resolve) => setTimeout(resolve, START_PATIENCE).unref())]);
    if (running) await endLaunched(running);
    for (const signal of signals) process.removeListener(signal, quit);
    app.releaseLock();
    (options.exit ?? process.exit)(code);
  };
  const fail = (message: string) => {
    console.error(message);
    options.log?.(message);
    app.fail();
  };

  const start = async (): Promise<Launched | null> => {
    if (app.hasEnded) return null;
    try {
      folders().prune();
      const userData = app.getPath('userData');
      const { headless, log } = options;
      running = await launch({ userData, headless, switches: app.switches, crashDumps, settings, log });
      return running;
    } catch (error) {
      if (!(error instanceof EngineStartError)) throw error;
      fail(error.message);
      return null;
    }
  };
  const launched = new Promise<Launched | null>((resolve, reject) => {
    setImmediate(() => start().then(resolve, reject));
  });
  return {
    options,
    app,
    settings,
    records,
    record,
    windows,
    folders,
    processes,
    launched,
    fail,
    crashReporter: {
      start: (reporter) => {
        crashDumps = app.getPath('crashDumps');
        record('crashReporter.start', reporter);
      },
    },
  };
}
