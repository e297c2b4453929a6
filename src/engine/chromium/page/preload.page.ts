import type { EngineBridge } from '../../contract.js';
import type { makeCopier } from './copying.page.js';

/** What the page's side sends: [kind, channel or key, id, copied arguments]. */
export type PageMessage =
  ['invoke', string, number, unknown] | ['send', string, number, unknown] | ['files', string, number, unknown];

/** What the shell's side sends. */
export type ShellMessage =
  ['reply', number, unknown] | ['fail', number, string] | ['event', string, unknown] | ['paths', number, unknown];

/**
 * Runs at the start of every document of a page with a preload script, before the page's own scripts, and keeps the
 * way to the shell in its closure. `binding` is the function that the protocol has put into the global object.
 */
export function pageBridge(
  binding: string,
  receiver: string,
  makeCopierHere: typeof makeCopier,
  preload: (engineBridge: EngineBridge, exports: object, module: object) => void,
): void {
  const global = globalThis as unknown as Record<string, unknown>;
  const post = global[binding] as (text: string) => void;
  delete global[binding];
  // Frames inside the page share its process and get the script too, but no way to the shell.
  if (self !== top || !post) return;

  const { copy, read } = makeCopierHere();
  const { stringify } = JSON;
  const { defineProperty, freeze, getOwnPropertyNames } = Object;
  const PromiseType = Promise;
  const ErrorType = Error;
  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, ((event: object, ...args: unknown[]) => void)[]>();
  const paths = new WeakMap<File, string>();
  const arrivals = new Map<number, { files: File[]; go: () => void }>();
  let lastId = 0;
  const tell = (message: PageMessage) => post(stringify(message));

  const receive = (message: ShellMessage): void => {
    const [kind, key, copied] = message;
    if (kind === 'event') {
      const args = read(copied) as unknown[];
      for (const listener of listeners.get(key) ?? []) listener({}, ...args);
    } else if (kind === 'paths') {
      const arrival = arrivals.get(key);
      arrivals.delete(key);
      const found = read(copied) as string[];
      arrival?.files.forEach((file, index) => {
        paths.set(file, found[index] ?? '');
      });
      arrival?.go();
    } else {
      const call = calls.get(key);
      calls.delete(key);
      if (kind === 'reply') call?.resolve(read(copied));
      else call?.reject(new ErrorType(copied));
    }
  };
  defineProperty(global, receiver, {
    value: (text: string | number, index?: number) =>
      typeof text === 'number' ? arrivals.get(text)?.files[index!] : receive(JSON.parse(text) as ShellMessage),
  });

  // The path of a file is asked for while the event that brings it is held back, since `getPathForFile` can't wait.
  const replayed = new WeakSet<Event>();
  const hold = (event: Event, files: FileList | null | undefined, again: () => Event) => {
    // In a shadow tree only the path tells the true target.
    const [target] = event.composedPath();
    if (!files?.length || !target) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    lastId += 1;
    const go = () => {
      const next = again();
      replayed.add(next);
      target.dispatchEvent(next);
    };
    arrivals.set(lastId, { files: [...files], go });
    tell(['files', '', lastId, files.length]);
  };
  /** What was a folder looks like a file in another transfer, but for these. */
  const entries = new WeakMap<File, FileSystemEntry | null>();
  const { webkitGetAsEntry, getAsFile } = DataTransferItem.prototype;
  DataTransferItem.prototype.webkitGetAsEntry = function () {
    const file = getAsFile.call(this);
    return (file && entries.get(file)) ?? webkitGetAsEntry.call(this);
  };
  const carry = (from: DataTransfer | null) => {
    const data = new DataTransfer();
    for (const type of from?.types ?? []) if (type !== 'Files') data.setData(type, from!.getData(type));
    for (const item of from?.items ?? []) {
      const file = item.kind === 'file' ? getAsFile.call(item) : null;
      if (!file) continue;
      entries.set(file, webkitGetAsEntry.call(item));
      data.items.add(file);
    }
    return data;
  };
  const inherited = { bubbles: true, cancelable: true, composed: true };
  const isFileInput = (target: EventTarget | undefined): target is HTMLInputElement =>
    target instanceof HTMLInputElement && target.type === 'file';
  const holdChoice = (event: Event) => {
    const [input] = event.composedPath();
    if (!isFileInput(input) || replayed.has(event)) return;
    const { type, bubbles, composed } = event;
    hold(event, input.files, () => new Event(type, { bubbles, composed }));
    // Its change follows at once, and never leaves a shadow tree.
    const root = input.getRootNode();
    if (type === 'input' && root !== document) {
      root.addEventListener('change', holdChoice, { capture: true, once: true });
    }
  };
  addEventListener('input', holdChoice, true);
  addEventListener('change', holdChoice, true);
  addEventListener(
    'drop',
    (event) => {
      if (replayed.has(event)) return;
      const dataTransfer = carry(event.dataTransfer);
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const init = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey, dataTransfer };
      hold(event, dataTransfer.files, () => new DragEvent('drop', { ...init, ...inherited }));
    },
    true,
  );
  addEventListener(
    'paste',
    (event) => {
      if (replayed.has(event)) return;
      const clipboardData = carry(event.clipboardData);
      hold(event, clipboardData.files, () => new ClipboardEvent('paste', { clipboardData, ...inherited }));
    },
    true,
  );

  const freezeDeep = (value: unknown): void => {
    if (value === null || typeof value !== 'object' || ArrayBuffer.isView(value)) return;
    freeze(value);
    for (const name of getOwnPropertyNames(value)) freezeDeep((value as Record<string, unknown>)[name]);
  };
  const engineBridge: EngineBridge = {
    expose: (name, object) => {
      freezeDeep(object);
      defineProperty(global, name, { value: object, enumerable: true });
    },
    invoke: (channel, ...args) =>
      new PromiseType((resolve, reject) => {
        const copied = copy(args);
        lastId += 1;
        calls.set(lastId, { resolve, reject });
        tell(['invoke', channel, lastId, copied]);
      }),
    send: (channel, ...args) => tell(['send', channel, 0, copy(args)]),
    on: (channel, listener) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
    removeListener: (channel, listener) => {
      const all = listeners.get(channel) ?? [];
      const at = all.lastIndexOf(listener);
      if (at !== -1) listeners.set(channel, all.toSpliced(at, 1));
    },
    getPathForFile: (file) => paths.get(file) ?? '',
  };
  const module = { exports: {} };
  preload(freeze(engineBridge), module.exports, module);
}
