/*
 * Connects channels to handlers and decides at each call whether the sender may use the channel.
 * Requests and messages take the same two steps: `mayUse` judges the sender, then `argumentsFor`
 * puts the event in front for channels listed in `SENDER_CHANNELS`. A channel that is not listed
 * is limited to the main page and its handler gets no event. The handler types read the same
 * table, which keeps signatures and real arguments in step.
 */
import { errorText } from '../base/text.js';
import type { BrowserWindow, IpcEvent, IpcMain } from '../engine/contract.js';
import type { MessageChannel, Messages, RequestChannel, Requests } from './channels.js';

/**
 * Channels whose handlers get the sender before the arguments. "main page": after the usual check. "any page": the
 * handler judges the sender itself, or does the same for everyone.
 */
export const SENDER_CHANNELS = {
  'quor:terminal:start': 'main page',
  'quor:terminal:write': 'any page',
  'quor:terminal:resize': 'any page',
  'quor:terminal:dispose': 'any page',
  'quor:window:minimize': 'any page',
  'quor:window:toggle-maximize': 'any page',
  'quor:window:close': 'any page',
  'quor:window:is-maximized': 'any page',
  'quor:window:set-profile': 'any page',
  'quor:zoom:get': 'any page',
  'quor:zoom:set-percent': 'any page',
  'quor:lifecycle:quit-flush-complete': 'any page',
  'quor:scrim:dismiss': 'any page',
  'quor:overview:tileClick': 'any page',
  'quor:overview:tileWheel': 'any page',
  'quor:support-diagnostics:list': 'any page',
  'quor:support-diagnostics:capture-renderer-error': 'any page',
  'quor:support-diagnostics:create-manual': 'any page',
  'quor:support-diagnostics:preview': 'any page',
  'quor:support-diagnostics:submit': 'any page',
  'quor:support-diagnostics:dismiss': 'any page',
  'quor:support-diagnostics:status': 'any page',
  'quor:support-diagnostics:retry': 'any page',
  'quor:support-diagnostics:discard': 'any page',
  'quor:support-attachments:pick': 'any page',
  'quor:support-attachments:preview': 'any page',
  'quor:support-attachments:remove': 'any page',
  'quor:support-attachments:enqueue': 'any page',
  'quor:support-attachments:discard-message': 'any page',
} as const satisfies Partial<Record<RequestChannel | MessageChannel, 'main page' | 'any page'>>;

type SenderChannel = keyof typeof SENDER_CHANNELS;

/** What a page really sends is known only at run time. */
type Unchecked<Args extends unknown[]> = { [Index in keyof Args]: unknown };
/**
 * For example, the handler of `quor:terminal:write` takes `(event, id, text)` and that of
 * `quor:readFileText` takes `(path)`. Moving a channel into or out of the table changes the
 * parameters its handler must have.
 */
type Handler<Channel, Call extends (...args: never[]) => unknown> = (
  ...args: Channel extends SenderChannel
    ? [event: IpcEvent, ...Unchecked<Parameters<Call>>]
    : Unchecked<Parameters<Call>>
) => ReturnType<Call> | Promise<ReturnType<Call>>;

export type RequestHandlers = { [Channel in RequestChannel]: Handler<Channel, Requests[Channel]> };
export type MessageHandlers = { [Channel in MessageChannel]: Handler<Channel, Messages[Channel]> };

export interface HandlerOptions {
  ipcMain: IpcMain;
  /**
   * Asked again at each call, so handlers can be registered before there is a window, and a later
   * window counts as soon as it is returned here.
   */
  getMainWindow(): BrowserWindow | null;
  log(text: string): void;
}

/** The one place where channels get their handlers, all of them before a page can call. */
export function registerHandlers(options: HandlerOptions, requests: RequestHandlers, messages: MessageHandlers): void {
  const { ipcMain, getMainWindow, log } = options;
  for (const [channel, handler] of entriesOf(requests)) {
    ipcMain.handle(channel, (event, ...args) => {
      // Comes before the handler is called, so a refused request has no effect.
      if (!mayUse(channel, event, getMainWindow())) throw new Error('Only the main window may ask for this.');
      return handler(...argumentsFor(channel, event, args));
    });
  }
  for (const [channel, handler] of entriesOf(messages)) {
    const failed = (error: unknown) => log(`[bridge] ${channel} failed: ${errorText(error)}`);
    ipcMain.on(channel, (event, ...args) => {
      if (!mayUse(channel, event, getMainWindow())) return;
      // Nobody waits for an answer, so a failure that left here would end the process.
      try {
        // `catch` covers a promise that rejects later; the `try` around it covers a handler that
        // throws before there is a promise. Both are needed. `Promise.resolve` lets plain results
        // through the same path.
        Promise.resolve(handler(...argumentsFor(channel, event, args))).catch(failed);
      } catch (error) {
        failed(error);
      }
    });
  }
}

/** The fields of what a page sent as a record; none when it sent something else. */
export function fieldsOf(value: unknown): Readonly<Record<string, unknown>> {
  // An array passes here, unlike in `isRecord`. For a text, a number or null, each field simply
  // reads as undefined.
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}

/**
 * The frame is compared as well as the page, since a frame embedded in the main page has the same
 * `sender`. A message whose frame is gone is refused.
 */
export function isMainPage({ sender, senderFrame }: IpcEvent, window: BrowserWindow | null): boolean {
  if (!window || window.isDestroyed()) return false;
  const page = window.webContents;
  return sender === page && !page.isDestroyed() && senderFrame !== null && senderFrame === page.mainFrame;
}

function mayUse(channel: string, event: IpcEvent, window: BrowserWindow | null): boolean {
  return ruleOf(channel) === 'any page' || isMainPage(event, window);
}

function argumentsFor(channel: string, event: IpcEvent, args: unknown[]): unknown[] {
  // Either rule is a non-empty text, so both bring the event.
  return ruleOf(channel) ? [event, ...args] : args;
}

function ruleOf(channel: string): 'main page' | 'any page' | undefined {
  // `hasOwn` keeps inherited names such as `toString` from being taken for a rule.
  return Object.hasOwn(SENDER_CHANNELS, channel) ? SENDER_CHANNELS[channel as SenderChannel] : undefined;
}

type AnyHandler = (...args: unknown[]) => unknown;
function entriesOf(handlers: RequestHandlers | MessageHandlers): [channel: string, handler: AnyHandler][] {
  return Object.entries(handlers) as [string, AnyHandler][];
}
