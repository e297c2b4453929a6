import type { DownloadItem } from '../../engine/contract.js';
import type { ElectronWatchdog } from './electron-watchdog.js';

export const nativeDownloadOperations = {
  /** Called inside the engine's event, for the tab whose page downloads. The place of the file is chosen before it returns. */
  _handleNativeDownload(_item: DownloadItem): void {},
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type NativeDownloadOperations = typeof nativeDownloadOperations;
