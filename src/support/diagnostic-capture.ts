import { makeFolder } from '../base/files.js';
import { errorText, textOf } from '../base/text.js';
import type { App, Engine } from '../engine/contract.js';
import { CrashDumpFolder } from './crash-dumps.js';
import type { DiagnosticKind, DiagnosticPayload, PublicDiagnosticRecord } from './diagnostic-record.js';
import {
  createSupportDiagnosticsStore,
  MAINTENANCE_INTERVAL_MS,
  type SupportDiagnosticsStore,
} from './diagnostics-store.js';

const ANNOTATION_MAX_CHARS = 64;
const SYSTEM = { platform: process.platform, arch: process.arch };

/** Gets the warnings of diagnosis itself; the standard error stream when absent. */
export interface WarningLog {
  warn(line: string): void;
}

interface Build {
  appVersion: string;
  /** Empty without an install stamp. */
  buildCommit: string;
}

export interface CrashReporterSetup extends Build {
  app: Pick<App, 'setPath'>;
  crashReporter: Engine['crashReporter'];
  diagnosticsRoot: string;
  logger?: WarningLog;
}

/** Lets crashes leave a dump in the private folder. Nothing is ever uploaded from here. Never fails. */
export function startLocalCrashReporter(setup: CrashReporterSetup): { crashDumpsDir: string; started: boolean } {
  const crashDumpsDir = new CrashDumpFolder(setup.diagnosticsRoot).path;
  try {
    makeFolder(crashDumpsDir, 0o700);
    // Without this the dumps would land where nobody clears them, so its failure keeps the reporter off.
    setup.app.setPath('crashDumps', crashDumpsDir);
    setup.crashReporter.start({
      companyName: 'Quor',
      productName: 'Quor',
      // The reporter wants an address; this one is never contacted.
      submitURL: 'https://127.0.0.1/quor-crash-upload-disabled',
      uploadToServer: false,
      compress: false,
      globalExtra: {
        app_version: setup.appVersion.slice(0, ANNOTATION_MAX_CHARS),
        build_commit: setup.buildCommit.slice(0, ANNOTATION_MAX_CHARS),
      },
    });
    return { crashDumpsDir, started: true };
  } catch (error) {
    warn(setup.logger, 'Crashpad start failed', error);
    return { crashDumpsDir, started: false };
  }
}

export interface ProcessCaptureOptions {
  process?: Pick<NodeJS.Process, 'on' | 'removeListener'>;
  logger?: WarningLog;
  /** Runs an action that throws, where nothing catches it. */
  scheduleFatal?: (raise: () => never) => void;
}

/**
 * Records each error that nobody handled, once, and lets it end the process as it would have without this. Answers a
 * function that removes the hooks.
 */
export function installProcessDiagnosticCapture(
  store: Pick<SupportDiagnosticsStore, 'record'>,
  { process: host = process, logger, scheduleFatal = setImmediate }: ProcessCaptureOptions = {},
): () => void {
  const raisedAgain = new WeakSet<object>();

  // A monitor only watches: the process still dies of the error.
  const onUncaughtError = (error: unknown) => {
    if (raisedAgain.has(error as object)) return;
    try {
      store.record('MAIN_ERROR', { ...errorDetails(error), ...SYSTEM });
    } catch (failure) {
      warn(logger, 'main error capture failed', failure);
    }
  };
  // This hook does replace the default, which is to die, so the error is raised again.
  const onUnhandledRejection = (reason: unknown) => {
    const error = reason instanceof Error ? reason : new Error(textOf(reason));
    try {
      const { errorName, ...details } = errorDetails(error);
      const name = errorName || 'UnhandledRejection';
      store.record('MAIN_ERROR', { errorName: name, ...details, reason: 'unhandledRejection', ...SYSTEM });
    } catch (failure) {
      warn(logger, 'rejection capture failed', failure);
    }
    raisedAgain.add(error);
    scheduleFatal(() => {
      throw error;
    });
  };

  host.on('uncaughtExceptionMonitor', onUncaughtError);
  host.on('unhandledRejection', onUnhandledRejection);
  return () => {
    host.removeListener('uncaughtExceptionMonitor', onUncaughtError);
    host.removeListener('unhandledRejection', onUnhandledRejection);
  };
}

function errorDetails(error: unknown): DiagnosticPayload {
  const { name, message, stack } = (error ?? {}) as Partial<Error>;
  return { errorName: name, message: message || textOf(error), stack };
}

/** The shell's way to record a diagnostic: never fails, and answers null without a store or when recording failed. */
export function recordSupportDiagnostic(
  store: SupportDiagnosticsStore | null,
  kind: DiagnosticKind,
  payload: DiagnosticPayload,
  logger?: WarningLog,
): PublicDiagnosticRecord | null {
  try {
    return store?.record(kind, payload) ?? null;
  } catch (error) {
    warn(logger, 'capture failed', error);
    return null;
  }
}

export interface SupportDiagnostics {
  supportDiagnosticsStore: SupportDiagnosticsStore;
  /** Ends the hourly maintenance. */
  stopMaintenance: () => void;
}

/**
 * Opens the store and starts everything that fills and clears it. Only for the process that holds the single-instance
 * lock, and before anything else there can crash.
 */
export function openSupportDiagnostics(setup: CrashReporterSetup): SupportDiagnostics {
  const { diagnosticsRoot, appVersion, buildCommit, logger } = setup;
  const store = createSupportDiagnosticsStore({ rootDir: diagnosticsRoot });
  const { crashDumpsDir } = startLocalCrashReporter(setup);
  installProcessDiagnosticCapture(store, { logger });

  const maintain = (failureText: string) => {
    try {
      store.prune();
      store.importCrashDumps(crashDumpsDir, { appVersion, buildCommit, ...SYSTEM });
    } catch (error) {
      warn(logger, failureText, error);
    }
  };
  maintain('dump discovery failed');
  const timer = setInterval(maintain, MAINTENANCE_INTERVAL_MS, 'periodic maintenance deferred');
  timer.unref();
  return { supportDiagnosticsStore: store, stopMaintenance: () => clearInterval(timer) };
}

function warn(logger: WarningLog = console, what: string, error: unknown): void {
  logger.warn(`[support-diagnostics] ${what}: ${errorText(error)}`);
}
