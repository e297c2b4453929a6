import type { BrowserRuntimeEventBus } from '../events/event-bus.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

/** Watches one tab's page and reports what happens in it. */
export class ElectronWatchdog {
  readonly entry: WorkbenchEntry;
  readonly eventBus: BrowserRuntimeEventBus;
  readonly runtime: ElectronBrowserRuntime | null;
  started = false;

  constructor(options: {
    entry: WorkbenchEntry;
    eventBus: BrowserRuntimeEventBus;
    runtime?: ElectronBrowserRuntime | null;
  }) {
    this.entry = options.entry;
    this.eventBus = options.eventBus;
    this.runtime = options.runtime ?? null;
  }

  start(): void {
    this.started = true;
  }

  stop(): void {
    this.started = false;
  }
}
