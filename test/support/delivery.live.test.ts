import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { BrowserWindow, MessageBoxOptions } from '../../src/engine/contract.js';
import { AttachmentDesk } from '../../src/support/attachments/attachment-desk.js';
import { createSupportAttachmentStore } from '../../src/support/attachments/attachment-store.js';
import { type CallPrivateBackend, DiagnosticDelivery } from '../../src/support/diagnostic-delivery.js';
import { DiagnosticDesk } from '../../src/support/diagnostic-desk.js';
import { createDiagnosticRequestProof, createSupportDiagnosticsStore } from '../../src/support/index.js';
import { PYTHON } from '../harness/python.js';
import { until } from '../harness/until.js';
import { DEV_BACKEND, type ShellSetup, shellWithoutWindow } from '../shell/backend/shell-without-window.js';

const INTERNAL = '/api/support/diagnostics/internal';
const MESSAGES = '/api/support/attachments/internal';

interface Post {
  diagnostics: Record<string, { state: string; report: { details: object } | null; files: { file: string }[] }>;
  messages: Record<string, { text: string; files: { name: string; bytes: number }[] }>;
}

/** The support side of a shell over the real stand-in backend, with a user who agrees to everything. */
async function supportOf(t: TestContext, setup: ShellSetup = {}) {
  const shell = await shellWithoutWindow(t, setup);
  const { backend, home, log } = shell;
  const patience = { timeoutMs: undefined as number | undefined };
  const callBackend: CallPrivateBackend = (path, options) =>
    backend.callPrivateDiagnosticBackend(path, { ...options, ...(patience.timeoutMs && patience) });
  const asked: MessageBoxOptions[] = [];
  const dialog = {
    showMessageBox: async (_window: BrowserWindow, question: MessageBoxOptions) => {
      asked.push(question);
      return { response: 1 };
    },
    showOpenDialog: async () => ({ canceled: false, filePaths: [join(home, 'notes.txt')] }),
  };
  const getMainWindow = () => null;
  const build = { appVersion: '1.2.3', buildCommit: 'abcdef0', runtimeVersion: '9', isPackaged: false };
  /** As after a restart of the shell: only the disk remembers. */
  const open = () => {
    const store = createSupportDiagnosticsStore({ rootDir: join(home, 'support', 'diagnostics') });
    const delivery = new DiagnosticDelivery({ store, callBackend, log: log.rememberLog });
    const desk = new DiagnosticDesk({ store, delivery, dialog, getMainWindow, log: log.rememberLog, build });
    return { store, delivery, desk };
  };
  const staging = join(home, 'support', 'attachments', 'staging');
  const attachments = createSupportAttachmentStore({ rootDir: staging, anchorDir: home });
  return {
    ...shell,
    ...open(),
    open,
    asked,
    patience,
    attachments,
    messages: new AttachmentDesk({ store: attachments, callBackend, dialog, getMainWindow }),
    say: (commands: object[]) => backend.api({ path: '/api/dev/say', method: 'POST', body: commands }),
    /** Resolves at the next end of the backend, once the shell has noticed. */
    exits: () => {
      const before = shell.notices.length;
      return until('the end of the backend', () => shell.notices.length > before);
    },
    post: () => backend.api({ path: '/api/dev/support' }) as Promise<Post>,
  };
}

/** When the backend dies, and whether the submission then still comes through. */
const deaths: Record<string, [at: (id: string) => object, isAccepted: boolean]> = {
  'before the call': [() => ({}), true],
  'before the report is taken': [() => ({ before: `${INTERNAL}/enqueue` }), false],
  'after the report is taken': [() => ({ after: `${INTERNAL}/enqueue` }), false],
  'before the activation': [(id) => ({ before: `${INTERNAL}/${id}/retry` }), true],
  'after the activation': [(id) => ({ after: `${INTERNAL}/${id}/retry` }), true],
};

test('a diagnostic arrives once, whenever the backend dies', async (t) => {
  const support = await supportOf(t);
  const { desk, say, post, open, exits } = support;
  for (const [moment, [at, shouldBeAccepted]] of Object.entries(deaths)) {
    const { id } = desk.createManual();
    const when = at(id);
    const death = exits();
    if (!Object.keys(when).length) {
      await say([{ exit: 3 }]);
      await death;
    } else await say([{ ...when, do: [{ exit: 3 }] }]);
    const submission = { id, includeLogs: true };
    const isAccepted = await desk.submit(submission).then(
      () => true,
      () => false,
    );
    assert.equal(isAccepted, shouldBeAccepted, moment);
    await death;
    if (!isAccepted) {
      // The backend may hold it, but without consent it goes nowhere.
      const { delivery, store } = open();
      await delivery.reconcileSupportDiagnostics();
      assert.notEqual((await post()).diagnostics[id]?.state, 'SENT', moment);
      assert.equal(store.getPrivate(id)?.consent, 'PENDING', moment);
      await desk.submit(submission);
    }
    // The shell starts anew and finds what is left to do on the disk.
    const { delivery, store } = open();
    await delivery.reconcileSupportDiagnostics();
    assert.equal(store.getPrivate(id)?.consent, 'SENT', moment);
    assert.equal((await post()).diagnostics[id]?.state, 'SENT', moment);
  }
  assert.equal(Object.keys((await post()).diagnostics).length, Object.keys(deaths).length);
});

test('what the backend takes too long to confirm can be sent again and arrives once', async (t) => {
  const { desk, say, post, patience, home, attachments, messages, backend, log } = await supportOf(t);
  await backend.ensureBackend();
  const impatiently = async (path: string, act: () => Promise<unknown>) => {
    const late = `late: ${path}`;
    // The second try is held up on its way, and comes when the third has done its work.
    const hold = { before: path, do: [{ wait: 2 }, { after: path, do: [{ print: `${late}\n` }] }] };
    for (const delay of [{ after: path, do: [{ wait: 2 }] }, hold]) {
      await say([delay]);
      patience.timeoutMs = 500;
      await assert.rejects(act(), /^Error: Timed out/);
      patience.timeoutMs = undefined;
    }
    await act();
    await until('the late try', () => log.recentLines(50).some((line) => line.includes(late)));
  };
  const { id } = desk.createManual();
  await impatiently(`${INTERNAL}/enqueue`, () => desk.submit({ id }));

  writeFileSync(join(home, 'notes.txt'), 'It was the fan.');
  const { items } = await messages.pick();
  const capabilityIds = items.map((item) => item.capabilityId);
  const clientMessageId = crypto.randomUUID();
  const message = { clientMessageId, text: 'It hums', capabilityIds };
  await impatiently(`${MESSAGES}/enqueue`, () => {
    message.text += '.';
    return messages.enqueue(message);
  });
  assert.throws(() => attachments.readCapability(capabilityIds[0]), { code: 'ENOENT' });

  const { diagnostics, messages: sent } = await post();
  assert.deepEqual(
    Object.entries(diagnostics).map(([key, { state }]) => [key, state]),
    [[id, 'SENT']],
  );
  assert.deepEqual(
    Object.values(sent).map(({ text, files }) => [text, files.map(({ name, bytes }) => [name, bytes])]),
    // The user has changed it between the tries, and the last one counts.
    [['It hums...', [['notes.txt', 15]]]],
  );
  await messages.discardMessage({ clientMessageId });
  assert.deepEqual((await post()).messages, {});
  assert.deepEqual(readdirSync(join(home, 'support', 'stand-in')), ['post.json']);
});

test('what the user declines is gone on both sides, at the latest when the backend is back', async (t) => {
  const { desk, store, delivery, say, post, home, open, exits } = await supportOf(t);
  const dump = join(home, 'support', 'diagnostics', 'crash-dumps', 'one.dmp');
  mkdirSync(dirname(dump), { recursive: true });
  writeFileSync(dump, 'process memory');
  const [crash] = store.importCrashDumps(dirname(dump));
  const { id } = crash!;
  // It reaches the backend, but the consent does not reach the disk.
  await say([{ after: `${INTERNAL}/enqueue`, do: [{ exit: 3 }] }]);
  const death = exits();
  await assert.rejects(desk.submit({ id, includeDump: true, includeLogs: true }));
  await death;
  assert.equal((await post()).diagnostics[id]?.files.length, 2);

  await say([{ answer: `${INTERNAL}/${id}/discard`, status: 503 }]);
  assert.equal((await desk.dismiss({ id })).consent, 'DECLINED');
  assert.ok(!existsSync(dump));
  assert.equal(open().store.getPrivate(id)?.cleanupPending, true);
  await say([{ answer: `${INTERNAL}/${id}/discard` }]);
  await delivery.reconcileSupportDiagnostics();
  assert.equal(store.getPrivate(id)?.cleanupPending, undefined);
  const { state, report, files } = (await post()).diagnostics[id]!;
  assert.deepEqual([state, report, files], ['CANCELLED', null, []]);
  // The backend knows nothing of this one.
  assert.equal((await desk.dismiss({ id: desk.createManual().id })).consent, 'DECLINED');
  assert.deepEqual(store.listCleanupPending(), []);
});

test('the backend believes only the shell, once and at the time', async (t) => {
  const { backend } = await shellWithoutWindow(t);
  await backend.callPrivateDiagnosticBackend(`${INTERNAL}/status`, { body: { diagnosticIds: [] } });
  const { baseUrl, token } = await backend.ensureBackend();
  const requests = (await backend.api({ path: '/api/dev/requests' })) as {
    path: string;
    headers: object;
    body: string;
  }[];
  const call = requests.find(({ path }) => path === `${INTERNAL}/status`)!;
  const header = 'X-Quor-Diagnostic-Request-Proof';
  const proof = (call.headers as Record<string, string>)[header]!;
  const { privateKey } = generateKeyPairSync('ed25519');
  const strange = createDiagnosticRequestProof(privateKey, 'POST', call.path, Buffer.from(call.body));
  const flipped = proof.replace(/.{9}$/, (end) => [...end].reverse().join(''));
  for (const [what, wrong] of Object.entries({
    'a replay': proof,
    'another key': strange,
    'a bad one': flipped,
    none: '',
  })) {
    const response = await fetch(baseUrl + call.path, {
      method: 'POST',
      headers: { 'X-Quor-Session-Token': token, [header]: wrong },
      body: call.body,
    });
    assert.equal(response.status, 403, what);
  }
  // Without a key nobody is the shell. This signature fits a key of no bytes for one message in four.
  const forgery = `
from quor_cli import ed25519
signature = (1).to_bytes(32, "little") + bytes(32)
print(any(ed25519.verify(b"", bytes([text]), signature) for text in range(64)))`;
  assert.equal(execFileSync(PYTHON, ['-c', forgery], { cwd: DEV_BACKEND, encoding: 'utf8' }), 'False\n');
});
