/*
 * Answers requests for file and message dialogs. A function set by a test is asked first; when it
 * gives no answer, the dialog is drawn through the browser's host. Open and save share one helper,
 * which keeps the folder of the last real choice so that the next dialog starts there.
 */
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import type { BrowserWindow, Dialogs, EngineTest, FileDialogOptions, MessageBoxOptions } from '../../contract.js';
import type { Browser } from '../browser.js';
import { chooseFiles } from './file-dialog.js';

type Answer = Parameters<EngineTest['answerDialogs']>[0];
type OpenResult = { canceled: boolean; filePaths: string[] };

/** Dialogs stand in the window itself, above every page, so that no page can answer or cover them. */
export function createDialogs(parts: { browser(): Browser }): {
  dialog: Dialogs;
  answerWith: EngineTest['answerDialogs'];
} {
  let answer: Answer = null;
  /** Where the user chose last. */
  let lastFolder = homedir();

  const paths = async (kind: 'open' | 'save', options: FileDialogOptions): Promise<string[] | null> => {
    const given = answer?.({ kind, options });
    if (given) return given.filePaths ?? null;
    const chosen = await chooseFiles(parts.browser().host, kind, options, lastFolder);
    // A choice that is not null holds at least one path, since `chooseFiles` returns no empty
    // list. A chosen `/a/b` makes the next dialog start in `/a`.
    if (chosen) lastFolder = dirname(chosen[0]!);
    return chosen;
  };
  // The window argument may be left out and is dropped either way, as the host draws the dialog.
  const optionsOf = (...args: [FileDialogOptions] | [BrowserWindow, FileDialogOptions]): FileDialogOptions =>
    args.length === 1 ? args[0] : args[1];

  const dialog: Dialogs = {
    async showOpenDialog(...args: [FileDialogOptions] | [BrowserWindow, FileDialogOptions]): Promise<OpenResult> {
      const filePaths = await paths('open', optionsOf(...args));
      return { canceled: !filePaths, filePaths: filePaths ?? [] };
    },
    async showSaveDialog(...args: [FileDialogOptions] | [BrowserWindow, FileDialogOptions]) {
      const chosen = await paths('save', optionsOf(...args));
      return chosen ? { canceled: false, filePath: chosen[0]! } : { canceled: true };
    },
    async showMessageBox(_window, options: MessageBoxOptions) {
      const given = answer?.({ kind: 'message', options });
      // An answer that names no button counts as cancelling, or as button 0 without a `cancelId`.
      if (given) return { response: given.response ?? options.cancelId ?? 0 };
      // An empty list gets the OK button too, or the box would have nothing to press.
      const buttons = options.buttons?.length ? options.buttons : ['OK'];
      const { response } = await parts.browser().host.draw('box', {
        type: options.type ?? 'none',
        message: options.message,
        detail: options.detail ?? '',
        buttons,
        defaultId: options.defaultId ?? 0,
        cancelId: options.cancelId ?? 0,
        entry: null,
      });
      return { response };
    },
  };
  return {
    dialog,
    answerWith: (newAnswer) => {
      answer = newAnswer;
    },
  };
}
