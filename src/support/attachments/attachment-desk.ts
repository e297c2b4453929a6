import { basename } from 'node:path';
import { textOf } from '../../base/text.js';
import type { AttachmentMeta } from '../../bridge/index.js';
import type { BrowserWindow, Dialogs } from '../../engine/contract.js';
import { ActionLock } from '../action-lock.js';
import type { CallPrivateBackend } from '../diagnostic-delivery.js';
import { MAX_ATTACHMENTS, type SupportAttachmentStore } from './attachment-store.js';
import { TYPE_BY_EXTENSION } from './file-type.js';

const INTERNAL = '/api/support/attachments/internal';
/** The backend reads up to 200 MiB of copies before it answers. */
const ENQUEUE_TIMEOUT_MS = 120_000;
const TEXT_MAX_CHARS = 5000;
const NAME_MAX_CHARS = 255;
const ERROR_MAX_CHARS = 500;
const SUPPORT_CLIENT_MESSAGE_ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** What a page sent; nothing in it is sure. */
type Payload = Readonly<Record<string, unknown>>;

export interface AttachmentDeskOptions {
  store: SupportAttachmentStore;
  callBackend: CallPrivateBackend;
  dialog: Pick<Dialogs, 'showOpenDialog'>;
  getMainWindow(): BrowserWindow | null;
}

/** Messages to the support team with the files that the user picked. The page never names a path, and never gets one. */
export class AttachmentDesk {
  readonly #options: AttachmentDeskOptions;
  readonly #lock = new ActionLock();

  constructor(options: AttachmentDeskOptions) {
    this.#options = options;
  }

  /** A file that can't be taken is an answer, not a failure. */
  async pick(): Promise<{ items: AttachmentMeta[]; rejected: { name: string; error: string }[] }> {
    const { dialog, getMainWindow } = this.#options;
    const { canceled, filePaths } = await dialog.showOpenDialog(getMainWindow()!, {
      title: '选择要发送给 Quor 团队的附件',
      properties: ['openFile', 'multiSelections'],
      filters: [{ name: '支持的附件', extensions: Array.from(TYPE_BY_EXTENSION.keys(), (dotted) => dotted.slice(1)) }],
    });
    if (canceled) return { items: [], rejected: [] };
    return this.#withLock(() => this.#stage(filePaths));
  }

  remove({ capabilityId }: Payload): Promise<{ ok: true }> {
    return this.#withLock(async () => ({ ok: this.#options.store.discard(capabilityId) }));
  }

  preview({ capabilityId }: Payload): string | null {
    return this.#options.store.preview(capabilityId);
  }

  /** After a failure all copies are still there, and the same message can be sent again. */
  enqueue({ clientMessageId: messageId, text: given, capabilityIds }: Payload): Promise<unknown> {
    const { store, callBackend } = this.#options;
    const clientMessageId = checkedMessageId(messageId);
    const text = textOf(given);
    if (text.length > TEXT_MAX_CHARS || text.includes('\0')) throw new TypeError('Invalid support message text');
    return this.#withLock(async () => {
      const attachments = store.resolveCapabilities(capabilityIds);
      const body = { clientMessageId, text, attachments };
      const reply = await callBackend(`${INTERNAL}/enqueue`, { body, timeoutMs: ENQUEUE_TIMEOUT_MS });
      store.forget(attachments.map((attachment) => attachment.capabilityId));
      return reply;
    });
  }

  discardMessage({ clientMessageId }: Payload): Promise<unknown> {
    const id = encodeURIComponent(checkedMessageId(clientMessageId));
    return this.#options.callBackend(`${INTERNAL}/messages/${id}`, { method: 'DELETE', body: {} });
  }

  async #stage(filePaths: string[]): ReturnType<AttachmentDesk['pick']> {
    const { store } = this.#options;
    try {
      store.prune();
    } catch {
      // The next one tries again.
    }
    const items: AttachmentMeta[] = [];
    const rejected: { name: string; error: string }[] = [];
    for (const path of filePaths.slice(0, MAX_ATTACHMENTS)) {
      try {
        items.push(await store.stagePathAsync(path));
      } catch (error) {
        const reason = (error as Error).message || '附件无法读取';
        rejected.push({ name: basename(path).slice(0, NAME_MAX_CHARS), error: reason.slice(0, ERROR_MAX_CHARS) });
      }
    }
    if (filePaths.length > MAX_ATTACHMENTS) {
      rejected.push({ name: '', error: `每条消息最多选择 ${MAX_ATTACHMENTS} 个附件` });
    }
    return { items, rejected };
  }

  /** Nothing is staged, removed or sent beside each other. */
  #withLock<T>(action: () => Promise<T>): Promise<T> {
    return this.#lock.run('attachments', action);
  }
}

function checkedMessageId(value: unknown): string {
  const id = textOf(value);
  if (!SUPPORT_CLIENT_MESSAGE_ID_PATTERN.test(id)) throw new TypeError('Invalid support client message id');
  return id;
}
