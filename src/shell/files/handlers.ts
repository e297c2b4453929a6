/*
 * Ties the page's file requests to the functions that carry them out, and asks the user for paths
 * in a dialog. Arguments arrive untyped: targets, addresses and ids are turned into text here,
 * while the two readers get theirs as they came. Watching is left to the `watchers` in the
 * options.
 */
import { resolve } from 'node:path';
import { textOf } from '../../base/text.js';
import { fieldsOf, type RequestHandlers } from '../../bridge/index.js';
import type { BrowserWindow, Dialogs, FileDialogOptions } from '../../engine/contract.js';
import { normalizePreviewTarget, type PreviewPlaces } from './preview-target.js';
import type { PreviewWatchers } from './preview-watchers.js';
import { readFileDataUrl, readFileText } from './read-file.js';

export interface FileHandlerOptions extends PreviewPlaces {
  dialog: Pick<Dialogs, 'showOpenDialog'>;
  getMainWindow(): BrowserWindow | null;
  watchers: PreviewWatchers;
}

/** What the page may do with the user's files: read, choose, preview. */
export function fileHandlers(options: FileHandlerOptions) {
  const { watchers } = options;
  return {
    'quor:readFileDataUrl': readFileDataUrl,
    'quor:readFileText': readFileText,
    'quor:selectPaths': (choice) => selectPaths(choice, options),
    'quor:normalizePreviewTarget': (target, baseDir) =>
      normalizePreviewTarget(textOf(target), textOf(baseDir), options),
    'quor:watchPreviewFile': (url) => watchers.watch(textOf(url)),
    'quor:stopPreviewFileWatch': (id) => watchers.stop(textOf(id)),
  } satisfies Partial<RequestHandlers>;
}

/**
 * Several paths may be chosen unless `multiple` is exactly false, so leaving it out allows them.
 * `{ directories: true, multiple: false }` gives just `openDirectory`.
 */
async function selectPaths(
  choice: unknown,
  { dialog, getMainWindow }: Pick<FileHandlerOptions, 'dialog' | 'getMainWindow'>,
): Promise<string[]> {
  const { directories, multiple, defaultPath, title, filters } = fieldsOf(choice);
  const question: FileDialogOptions = {
    title: title ? String(title) : 'Add context',
    properties: [
      directories ? 'openDirectory' : 'openFile',
      ...(multiple === false ? [] : ['multiSelections' as const]),
    ],
    ...(defaultPath ? { defaultPath: resolve(String(defaultPath)) } : {}),
    ...(Array.isArray(filters) ? { filters } : {}),
  };
  // Held in a variable so that the test and the call see the same window. Without one, the dialog
  // opens with no parent.
  const window = getMainWindow();
  const { canceled, filePaths } = await (window
    ? dialog.showOpenDialog(window, question)
    : dialog.showOpenDialog(question));
  // Canceling gives an empty list, so the page always receives an array.
  return canceled ? [] : filePaths;
}
