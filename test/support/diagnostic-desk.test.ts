import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { release, tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import type { BrowserWindow, Engine, IpcEvent, MessageBoxOptions } from '../../src/engine/contract.js';
import { DiagnosticDelivery, type DiagnosticQueueItem } from '../../src/support/diagnostic-delivery.js';
import { DiagnosticDesk } from '../../src/support/diagnostic-desk.js';
import { createSupportDiagnosticsStore } from '../../src/support/index.js';
import { setUpSupportChannels } from '../../src/support/support-channels.js';
import { fakeWindow } from '../shell/fake-engine.js';

const root = mkdtempSync(join(tmpdir(), 'quor-desk-'));
after(() => rmSync(root, { recursive: true }));

const BINDING = 'ab'.repeat(32);
const build = { appVersion: '1.2.3', buildCommit: 'abcdef0', runtimeVersion: '9.8', isPackaged: false };
type Reply = Partial<DiagnosticQueueItem> | Error | (() => Partial<DiagnosticQueueItem>);

let folders = 0;
/** A desk whose backend answers as told, by the last part of the path. */
function openDesk(replies: Record<string, Reply | { items: Partial<DiagnosticQueueItem>[] }> = {}) {
  const rootDir = join(root, `${++folders}`);
  const store = createSupportDiagnosticsStore({ rootDir });
  const calls: [path: string, body: unknown][] = [];
  const questions: MessageBoxOptions[] = [];
  const log: string[] = [];
  const user = { response: 1, think: async () => {} };
  const delivery = new DiagnosticDelivery({
    store,
    log: (line) => log.push(line),
    callBackend: async (path, { body } = {}) => {
      calls.push([path.replace('/api/support/diagnostics/internal/', ''), body]);
      const reply = replies[path.split('/').at(-1)!];
      if (reply instanceof Error) throw reply;
      return typeof reply === 'function' ? reply() : reply;
    },
  });
  const showMessageBox = async (_window: BrowserWindow, question: MessageBoxOptions) => {
    questions.push(question);
    await user.think();
    return { response: user.response };
  };
  const options = { store, delivery, dialog: { showMessageBox }, getMainWindow: () => null, build };
  const desk = new DiagnosticDesk({ ...options, log: (line) => log.push(line) });
  const consentOf = (id: string) => store.getPrivate(id)?.consent;
  return { rootDir, store, delivery, desk, calls, questions, log, user, replies, consentOf };
}

const notFound = () => Object.assign(new Error('404: none'), { statusCode: 404 });

test('sends what the user was shown and nothing else, and only after the consent', async () => {
  const { rootDir, store, desk, calls, questions, user, consentOf } = openDesk({
    enqueue: { state: 'PAUSED', accountBinding: ` ${BINDING.toUpperCase()}\n` },
    retry: { state: 'SENDING' },
  });
  const dump = join(rootDir, 'crash-dumps', 'a.dmp');
  mkdirSync(join(rootDir, 'crash-dumps'), { recursive: true });
  writeFileSync(dump, 'process memory');
  const [crash] = store.importCrashDumps(join(rootDir, 'crash-dumps'), { platform: 'linux' });
  const { id } = crash!;
  const lost = store.record('NATIVE_CRASH', {}, { dumpPath: join(rootDir, 'crash-dumps', 'lost.dmp') });
  const refused: [payload: object, message: string][] = [
    [{ id: 'diag_1' }, 'Invalid diagnostic id'],
    [{ id: id.toUpperCase().replace('DIAG', 'diag') }, 'Diagnostic is not pending explicit consent'],
    [{ id, logNames: 'desktop.log' }, 'logNames must be an array'],
    [{ id, logNames: ['../auth.json'] }, 'Unsupported diagnostic log'],
    [{ id: desk.createManual().id, includeDump: true }, 'Selected crash dump is no longer available'],
    [{ id: lost.id, includeDump: true }, 'Selected crash dump is no longer available'],
  ];
  for (const [payload, message] of refused) {
    await assert.rejects(async () => desk.submit(payload as never), { message });
  }
  assert.deepEqual(questions, []);

  user.response = 0;
  const submission = {
    id,
    includeDump: true,
    includeLogs: true,
    logNames: ['desktop.log', 'errors.log', 'desktop.log'],
  };
  await assert.rejects(desk.submit(submission), { message: '诊断发送已取消' });
  assert.deepEqual([calls, consentOf(id)], [[], 'PENDING']);
  const { type, buttons, defaultId, cancelId, noLink, detail } = questions[0]!;
  assert.deepEqual([type, buttons, defaultId, cancelId, noLink], ['warning', ['取消', '确认发送'], 0, 0, true]);
  assert.match(detail!, /^诊断日志：desktop\.log、errors\.log\n崩溃转储：发送（可能包含进程内存和敏感数据）$/m);

  user.response = 1;
  const { diagnostic, queue } = await desk.submit(submission);
  assert.deepEqual([diagnostic.consent, queue], ['ACCEPTED', { state: 'SENDING' }]);
  const { details } = store.getPrivate(id)!;
  assert.deepEqual(calls, [
    [
      'enqueue',
      {
        id,
        kind: 'NATIVE_CRASH',
        capturedAt: crash!.capturedAt,
        occurrenceCount: 1,
        details: { ...details, runtimeVersion: '9.8', osVersion: release() },
        environment: 'development',
        includeLogs: true,
        includeDump: true,
        logNames: ['desktop.log', 'errors.log'],
        expectedAccountBinding: null,
        dumpPath: dump,
      },
    ],
    [`${id}/retry`, {}],
  ]);
  assert.equal(store.getPrivate(id)!.accountBinding, BINDING);
  await assert.rejects(desk.submit(submission), { message: 'Diagnostic is not pending explicit consent' });
});

test('without logs and dump the user is told so, and a second submission waits for the first', async () => {
  const { desk, calls, questions, user } = openDesk({ enqueue: { accountBinding: BINDING }, retry: new Error('gone') });
  const { id } = desk.createManual();
  assert.equal(desk.createManual().occurrenceCount, 2);
  let decide = () => {};
  user.think = () =>
    new Promise((resolve) => {
      decide = resolve;
    });
  const first = desk.submit({ id, includeLogs: 'true' });
  const second = desk.submit({ id });
  const dismissal = desk.dismiss({ id });
  await new Promise(setImmediate);
  assert.equal(questions.length, 1);
  assert.match(questions[0]!.detail!, /^诊断日志：不发送\n崩溃转储：不发送$/m);
  decide();
  const { diagnostic, queue } = await first;
  // The activation has failed; the entry's own state is shown, without the account.
  assert.deepEqual([diagnostic.consent, queue], ['ACCEPTED', {}]);
  const tooLate = { message: 'Diagnostic is not pending explicit consent' };
  await assert.rejects(second, tooLate);
  await assert.rejects(dismissal, tooLate);
  assert.equal(questions.length, 1);
  assert.deepEqual((calls[0]![1] as { logNames: string[] }).logNames, [
    'errors.log',
    'desktop.log',
    'gateway_crash.log',
  ]);
});

test('a diagnostic that changes under the question, or has no account, is not sent', async () => {
  const { store, desk, calls, user, consentOf } = openDesk({ enqueue: { accountBinding: BINDING.slice(1) } });
  const { id } = desk.createManual();
  await assert.rejects(desk.submit({ id }), { message: 'Diagnostic account binding is invalid' });
  assert.equal(consentOf(id), 'PENDING');
  user.think = async () => void store.setConsent(id, false);
  await assert.rejects(desk.submit({ id }), { message: 'Diagnostic consent changed before activation' });
  assert.deepEqual(
    calls.map(([path]) => path),
    ['enqueue', 'enqueue', `${id}/discard`],
  );
});

test("takes the backend's word only where it is clear", async () => {
  const cases: [item: Partial<DiagnosticQueueItem> & { serverMessageId?: unknown }, consent: string][] = [
    [{ state: 'SENT', serverMessageId: '1'.repeat(24) }, 'SENT'],
    [{ state: 'SENT', serverMessageId: 7 as never }, 'SENT'],
    [{ state: 'SENT', serverMessageId: '1'.repeat(25) }, 'ACCEPTED'],
    [{ state: 'SENT', serverMessageId: '12a' }, 'ACCEPTED'],
    [{ state: 'SENT' }, 'ACCEPTED'],
    [{ state: 'SENT', serverMessageId: '1', eventId: 'other' }, 'ACCEPTED'],
    [{ state: 'CANCELLED' }, 'CANCELLED'],
    [{ state: 'MISSING' }, 'PENDING'],
    [{ state: 'QUEUED' }, 'ACCEPTED'],
  ];
  for (const [item, consent] of cases) {
    const { desk, store, delivery, replies, consentOf } = openDesk();
    const { id } = desk.createManual();
    const waiting = store.record('RENDERER_ERROR', { message: 'still to decide' });
    store.setConsent(id, true);
    const items = [item, { ...item, diagnosticId: waiting.id }, { ...item, diagnosticId: '../x' }, null];
    replies.status = { items: [{ diagnosticId: id, ...item }, ...(items as Partial<DiagnosticQueueItem>[])] };
    const result = await delivery.reconcileSupportDiagnostics();
    assert.equal(result.items.length, 5);
    assert.deepEqual([consentOf(id), consentOf(waiting.id)], [consent, 'PENDING'], JSON.stringify(item));
  }
});

test('moves on what is paused or half cancelled, but not for another account', async () => {
  const { desk, store, delivery, calls, replies, consentOf } = openDesk({
    retry: { state: 'SENDING' },
    discard: { state: 'CANCELLED' },
  });
  const add = (message: string) => {
    const { id } = store.record('RENDERER_ERROR', { message });
    store.setConsent(id, true);
    return id;
  };
  const [paused, foreign, cancelling] = [add('a'), add('b'), add('c')];
  replies.status = {
    items: [
      { diagnosticId: paused, state: 'PAUSED' },
      { diagnosticId: foreign, state: 'PAUSED', requiresOriginalAccount: true },
      { diagnosticId: cancelling, state: 'CANCELLING', requiresOriginalAccount: true },
    ],
  };
  replies.discard = () => ({ state: 'CANCELLED', diagnosticId: cancelling });
  await Promise.all([delivery.reconcileSupportDiagnostics(), delivery.reconcileSupportDiagnostics()]);
  assert.deepEqual(calls, [
    ['status', { diagnosticIds: [paused, foreign, cancelling] }],
    [`${paused}/retry`, {}],
    [`${cancelling}/discard`, {}],
  ]);
  assert.deepEqual([paused, foreign, cancelling].map(consentOf), ['ACCEPTED', 'ACCEPTED', 'CANCELLED']);

  replies.discard = { state: 'CANCELLING' };
  await assert.rejects(desk.discard({ id: paused }), { message: 'Diagnostic cancellation was not acknowledged' });
  await assert.rejects(desk.retry({ id: cancelling }), { message: 'Diagnostic retry requires persisted consent' });
  await assert.rejects(desk.discard({ id: cancelling }), { message: 'Diagnostic is not accepted' });
});

test('a refusal stands at once, and its clean-up goes on until the backend has done it', async (t) => {
  const { desk, store, calls, log, replies } = openDesk({ discard: { state: 'CANCELLING' } });
  mock.timers.enable({ apis: ['setTimeout'] });
  t.after(() => mock.timers.reset());
  const pass = async (milliseconds: number) => {
    mock.timers.tick(milliseconds);
    for (let turn = 0; turn < 5; turn++) await new Promise(setImmediate);
  };
  const { id } = desk.createManual();
  assert.equal((await desk.dismiss({ id })).consent, 'DECLINED');
  assert.match(log[0]!, /^\[support-diagnostics\] declined PAUSED cleanup deferred: Diagnostic cleanup was not ack/);
  await pass(999);
  assert.equal(calls.length, 1);
  await pass(1);
  assert.equal(calls.length, 2);
  replies.discard = notFound();
  await pass(4999);
  assert.equal(calls.length, 2);
  await pass(1);
  assert.equal(calls.length, 3);
  assert.deepEqual(store.listCleanupPending(), []);
  await pass(60_000);
  assert.equal(calls.length, 3);
});

test('asks for the state of at most a hundred different diagnostics', async () => {
  const { desk, calls } = openDesk({ status: { items: [] } });
  const ids = Array.from({ length: 101 }, (_, index) => `diag_${String(index).padStart(32, '0')}`);
  await desk.status({ diagnosticIds: [...ids.slice(1), ids[1]] });
  assert.deepEqual(calls, [['status', { diagnosticIds: ids.slice(1) }]]);
  await assert.rejects(desk.status({ diagnosticIds: ids }), /^TypeError: Too many diagnostic ids/);
  await assert.rejects(desk.status({}), /^TypeError: diagnosticIds must be an array/);
  await assert.rejects(desk.status({ diagnosticIds: [null] }), /^TypeError: Invalid diagnostic id/);
});

test("only the main window's own page gets in, and nobody without the instance lock", () => {
  const { asWindow, from } = fakeWindow();
  const { store } = openDesk();
  const options = {
    engine: { dialog: {} } as Engine,
    getMainWindow: () => asWindow,
    callBackend: async () => null,
    log: () => {},
    build,
  };
  const stores = { supportDiagnosticsStore: store, supportAttachmentStore: {} as never };
  const { handlers } = setUpSupportChannels({ ...options, stores });
  const locked = setUpSupportChannels({ ...options, stores: null }).handlers;
  const stranger = { sender: {}, senderFrame: {} } as IpcEvent;
  for (const [channel, handler] of Object.entries(handlers) as [
    keyof typeof handlers,
    (event: IpcEvent) => unknown,
  ][]) {
    const text = channel.includes('diagnostics') ? 'diagnostic' : 'support attachment';
    const untrusted = { message: `Untrusted ${text} sender` };
    assert.throws(() => handler(stranger), untrusted);
    assert.throws(() => handler(from({})), untrusted, 'a frame inside the page');
    assert.throws(() => (locked[channel] as typeof handler)(from()), untrusted);
  }
  assert.deepEqual(handlers['quor:support-diagnostics:list'](from()), { pending: [], accepted: [] });
});
