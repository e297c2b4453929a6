/*
 * Gathers six groups of operations into one: the interface merges their types, and the function
 * passes each group's object to installOperations for the same host.
 */
import { installOperations } from '../install-operations.js';
import { type ClickDownloadOperations, clickDownloadOperations } from './click-downloads.js';
import { type DownloadNameOperations, downloadNameOperations } from './download-names.js';
import { type HarExportOperations, harExportOperations } from './har-export.js';
import { type NetworkConfigOperations, networkConfigOperations } from './network-config.js';
import { type ScreencastOperations, screencastOperations } from './screencast.js';
import { type StorageStateOperations, storageStateOperations } from './storage-state.js';

/**
 * This list and the calls below are kept in step by hand, since the compiler doesn't compare them.
 * A group named only here would type-check as present without being installed, and one installed
 * only below would be unknown to callers' types.
 */
export interface BrowserIoOperations
  extends ClickDownloadOperations,
    DownloadNameOperations,
    HarExportOperations,
    NetworkConfigOperations,
    ScreencastOperations,
    StorageStateOperations {}

/** What goes into a tab and comes out of it beside its pages: settings, logins, traffic, films and files. */
export function installBrowserIoOperations(host: { readonly prototype: object }): void {
  installOperations(host, clickDownloadOperations);
  installOperations(host, downloadNameOperations);
  installOperations(host, harExportOperations);
  installOperations(host, networkConfigOperations);
  installOperations(host, screencastOperations);
  installOperations(host, storageStateOperations);
}
