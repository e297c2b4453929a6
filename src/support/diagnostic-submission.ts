import { lstatSync } from 'node:fs';
import { release } from 'node:os';
import { textOf } from '../base/text.js';
import type { BrowserWindow, Dialogs } from '../engine/contract.js';
import type { DiagnosticRecord } from './diagnostic-record.js';

/** The logs that may go along. The backend finds and reads them itself. */
const SUPPORT_DIAGNOSTIC_LOG_NAMES = ['errors.log', 'desktop.log', 'gateway_crash.log'];

export interface DiagnosticSelection {
  includeDump: boolean;
  includeLogs: boolean;
  logNames: string[];
}

/** What the user chose to send with a diagnostic, from what the page says. */
export function normalizeSupportDiagnosticSelection(
  payload: Readonly<Record<string, unknown>>,
  record: Pick<DiagnosticRecord, 'dumpPath'>,
): DiagnosticSelection {
  const includeDump = payload.includeDump === true;
  if (includeDump && !isRealFile(record.dumpPath)) throw new Error('Selected crash dump is no longer available');
  const names = payload.logNames ?? SUPPORT_DIAGNOSTIC_LOG_NAMES;
  if (!Array.isArray(names)) throw new TypeError('logNames must be an array');
  const logNames = [...new Set(names.map(textOf))];
  if (!logNames.every((name) => SUPPORT_DIAGNOSTIC_LOG_NAMES.includes(name))) {
    throw new TypeError('Unsupported diagnostic log');
  }
  return { includeDump, includeLogs: payload.includeLogs === true, logNames };
}

/** A virus scanner may have taken the dump, and a link in its place could lead anywhere. */
function isRealFile(path: string | undefined): boolean {
  return Boolean(path && lstatSync(path, { throwIfNoEntry: false })?.isFile());
}

/** Asks outside the page, which could otherwise consent in the user's place. */
export async function confirmSupportDiagnosticSubmission(
  dialog: Pick<Dialogs, 'showMessageBox'> | undefined,
  window: BrowserWindow,
  { includeDump, includeLogs, logNames }: DiagnosticSelection,
): Promise<boolean> {
  if (!dialog) throw new TypeError('Native confirmation dialog is unavailable');
  const logs = includeLogs ? logNames.join('、') || '诊断日志' : '不发送';
  const dump = includeDump ? '发送（可能包含进程内存和敏感数据）' : '不发送';
  const { response } = await dialog.showMessageBox(window, {
    type: 'warning',
    title: '确认向 Quor 团队发送诊断',
    message: '是否发送所选诊断信息？',
    detail: [
      '始终发送：脱敏后的错误类型、短消息、调用栈与版本信息',
      `诊断日志：${logs}`,
      `崩溃转储：${dump}`,
      '',
      '只有点击“确认发送”后才会开始上传。',
    ].join('\n'),
    buttons: ['取消', '确认发送'],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
  return response === 1;
}

/** What the backend gets. The dump's path comes from the private store alone, never from the page. */
export function diagnosticQueuePayload(
  record: DiagnosticRecord,
  selection: DiagnosticSelection,
  build: { runtimeVersion: string; isPackaged: boolean },
) {
  return {
    id: record.id,
    kind: record.kind,
    capturedAt: record.capturedAt,
    occurrenceCount: record.occurrenceCount || 1,
    details: { ...record.details, runtimeVersion: build.runtimeVersion, osVersion: release() },
    environment: build.isPackaged ? 'production' : 'development',
    includeLogs: selection.includeLogs,
    includeDump: selection.includeDump,
    logNames: selection.logNames,
    expectedAccountBinding: record.accountBinding ?? null,
    dumpPath: selection.includeDump ? (record.dumpPath ?? null) : null,
  };
}
