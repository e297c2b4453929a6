/*
 * Puts local files into a page's file input over the debugger protocol. An upload checks the paths
 * on disk, then looks for the input in widening steps: the element itself, the input of a pending
 * file question, one near the element, the only one on the page. What is found travels as a node
 * id or an object handle, and the handle is released at the end, even after a failure.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { definedFunction, definitionsText, methodText } from '../../../base/page-script.js';
import { textOf } from '../../../base/text.js';
import type { ObservedElement } from '../../dom/index.js';
import { EVENT_TYPES } from '../../events/event-types.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import type { WorkbenchEntry } from '../../workbench-entry.js';
import { quorFindFileInputNearElement, quorUniqueFileInputOnPage, takesSeveralFiles } from './file-input.page.js';

type Params = Record<string, unknown>;
/**
 * The never halves keep the two kinds apart: exactly one identifier is set, so the value can be
 * spread straight into a protocol call.
 */
type FileInput = { objectId: string; backendNodeId?: never } | { backendNodeId: number; objectId?: never };

export interface UploadedFile {
  path: string;
  /** In bytes. */
  size: number;
}

/** Local files for a page, without a dialog. */
export const uploadOperations = {
  /** Gives the files to the input that the element is, or to the one that belongs to it. */
  async upload(tabId: string, params: Params = {}) {
    const { entry, element, assertAllowed } = await this._elementForInput(tabId, params, 'upload');
    // Anything but an array counts as an empty list and fails on the next line.
    const files = (Array.isArray(params.files) ? params.files : []).map(textOf);
    if (!files.length) throw new Error('upload requires a list of files');
    // The paths are checked before findInput runs, so a bad one fails while the page and a pending
    // file question are still untouched.
    const fileStats = await this._validateUploadFiles(files);
    assertAllowed();
    const input = await findInput(this, entry, element);
    const session = element.sessionId;
    try {
      // A single file needs no question to the page; two or more do.
      if (files.length > 1 && !(await takesSeveral(this, entry, input, session))) {
        throw new Error(`The file input of element index ${element.index} takes only one file`);
      }
      // Asked again, since the search and the check above awaited the page and permission may have
      // ended meanwhile.
      assertAllowed();
      await entry.client.send('DOM.setFileInputFiles', { files, ...input }, session);
    } catch (error) {
      throw this._goneElementError(error, element, 'upload');
    } finally {
      // The page may have gone on by then, and the object with it.
      if (input.objectId) await entry.client.send('Runtime.releaseObject', input, session).catch(() => {});
    }
    // The node id is reported only when the element itself counts as a file input; an input
    // reached by object handle is reported by strategy alone.
    const result = {
      uploaded: element.index,
      ...(isFileInput(element) && input.backendNodeId ? input : { strategy: 'nearby-selector' }),
      fileStats,
    };
    this.eventBus.emit(EVENT_TYPES.ACTION_COMPLETED, { id: entry.id, action: 'upload', result });
    return result;
  },

  async _validateUploadFiles(files: readonly string[]): Promise<UploadedFile[]> {
    const checked: UploadedFile[] = [];
    for (const path of files) {
      // Checks one path after the other, so the first bad one in the list decides the error.
      const { size } = await stat(path).catch((error) => {
        const problem = error.code === 'ENOENT' ? 'does not exist' : `can't be read (${error.code})`;
        throw new Error(`The file ${path} ${problem}`);
      });
      if (!size) throw new Error(`The file ${path} is empty (0 bytes)`);
      // The page would get a file that it can't read.
      if (!isAbsolute(path)) throw new Error(`The file ${path} must be named by its whole path`);
      checked.push({ path, size });
    }
    return checked;
  },

  _uploadFileInputFinderSource(): string {
    return definitionsText(quorFindFileInputNearElement, quorUniqueFileInputOnPage);
  },

  /** The only file input of a page, in all its shadow trees and in the frames of its process. */
  async _findFileInputViaCDP({ client }: Pick<WorkbenchEntry, 'client'>, sessionId?: string): Promise<FileInput> {
    // Depth -1 asks for the whole tree, and pierce takes it through shadow roots and frames.
    const { root } = await client.send('DOM.getDocument', { depth: -1, pierce: true }, sessionId);
    const found: number[] = [];
    const nodes = [root];
    // A stack instead of recursion, so deep pages can't exhaust the call stack. The order of
    // visits doesn't matter, as only a sole match is accepted.
    for (let node = nodes.pop(); node; node = nodes.pop()) {
      if (node.nodeName === 'INPUT' && isFileType(node.attributes)) found.push(node.backendNodeId);
      const { children = [], shadowRoots = [], contentDocument } = node;
      nodes.push(...children, ...shadowRoots, ...(contentDocument ? [contentDocument] : []));
    }
    // Two entries are enough to decide: [12] gives node 12, [12, 40] is ambiguous, and [] means
    // there is none.
    const [backendNodeId, other] = found;
    if (other) throw new Error('Multiple file upload inputs are on the page: choose the one that is meant');
    if (!backendNodeId) throw new Error('No file upload input belongs to the selected element');
    return { backendNodeId };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type UploadOperations = typeof uploadOperations;

async function findInput(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  element: ObservedElement,
): Promise<FileInput> {
  const backendNodeId = Number(element.backendNodeId);
  // A missing id becomes NaN or 0, fails the comparison and leaves the search to the steps below.
  if (isFileInput(element) && backendNodeId > 0) return { backendNodeId };
  const asked = entry.fileQuestion?.index === element.index && (await entry.fileQuestion.input);
  // Cleared whether or not it matched, so that a later upload can't take its input from an old
  // question.
  entry.fileQuestion = null;
  if (asked) return { objectId: asked };
  const definitions = runtime._uploadFileInputFinderSource();
  const find = definedFunction<typeof quorFindFileInputNearElement>(definitions, 'quorFindFileInputNearElement');
  // Returned as a handle, not by value, because the node itself is needed. When nothing is near,
  // the answer has no objectId and the whole page is searched.
  const { objectId } = await runtime
    ._remoteCallOnElement(entry, element, find, [], { returnByValue: false })
    .catch((error) => {
      throw runtime._goneElementError(error, element, 'upload');
    });
  return objectId ? { objectId } : runtime._findFileInputViaCDP(entry, element.sessionId);
}

async function takesSeveral(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  input: FileInput,
  sessionId: string | undefined,
): Promise<boolean> {
  // A node id goes through the runtime's element call; a handle can be called on directly.
  if (input.backendNodeId) return runtime._callOnElement(entry, { ...input, sessionId }, takesSeveralFiles, []);
  const call = { functionDeclaration: methodText(takesSeveralFiles), returnByValue: true, ...input };
  return (await entry.client.send('Runtime.callFunctionOn', call, sessionId)).result.value;
}

function isFileInput({ tag, type, capabilities }: ObservedElement): boolean {
  // The upload capability suffices, whatever the tag is.
  return capabilities?.upload || (tag.toLowerCase() === 'input' && type.toLowerCase() === 'file');
}

/** The protocol gives names and values in turn. */
function isFileType(attributes: string[] = []): boolean {
  // In ['id', 'type', 'type', 'file'] the first 'type' stands at 1, an odd place, and is a value;
  // the second stands at 2 and is the name whose value follows.
  return attributes.some((name, at) => at % 2 === 0 && name === 'type' && attributes[at + 1]!.toLowerCase() === 'file');
}
