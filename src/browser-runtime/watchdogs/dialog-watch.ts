import type { Protocol } from 'devtools-protocol';
import { EVENT_TYPES } from '../events/event-types.js';
import type { PageDialog } from '../workbench-entry.js';
import { boundedText } from './caps.js';
import type { ElectronWatchdog } from './electron-watchdog.js';

const RECENT_DIALOGS = 10;

/** An open dialog stops its page's script, and with it every answer of the page, until somebody answers it. */
export const dialogWatchOperations = {
  _dialogOpened({ type, message, defaultPrompt, url }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    const { entry } = this;
    const dialog: PageDialog = {
      type: type ?? '',
      message: message ?? '',
      defaultPrompt: defaultPrompt ?? '',
      url: boundedText(url),
    };
    entry.pendingDialog = dialog;
    for (const dialogs of [entry.recentDialogs, entry.untoldDialogs]) {
      dialogs.push({ type: dialog.type, message: dialog.message });
      dialogs.splice(0, dialogs.length - RECENT_DIALOGS);
    }
    this.eventBus.emit(EVENT_TYPES.DIALOG_OPENED, { id: entry.id, dialog });
    if (entry.dialogPolicy === 'manual') return;
    // On the tab's own session: that of a frame refuses the answer. Refused, the dialog stays until it reports its end.
    entry.client.send('Page.handleJavaScriptDialog', { accept: dialog.type !== 'prompt' }).catch(() => {});
  },

  _dialogClosed(result: Protocol.Page.JavascriptDialogClosedEvent): void {
    const { entry } = this;
    const dialog = entry.pendingDialog;
    entry.pendingDialog = null;
    const untold = entry.untoldDialogs.at(-1);
    if (untold) untold.accepted = result?.result === true;
    this.eventBus.emit(EVENT_TYPES.DIALOG_CLOSED, { id: entry.id, dialog, result: result ?? {} });
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type DialogWatchOperations = typeof dialogWatchOperations;
