import assert from 'node:assert/strict';
import { chmodSync, cpSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { join } from 'node:path';
import test, { type TestContext } from 'node:test';
import { until } from '../../harness/until.js';
import { backendsOf, DEV_BACKEND, RUNTIME_TOKEN, type ShellSetup, shellWithoutWindow } from './shell-without-window.js';

type Shell = Awaited<ReturnType<typeof shellWithoutWindow>>;

const EMAIL = 'ada.lovelace@example.com';

/** Everything that a failed start shows to the page, writes to the log or sends away. */
async function assertNoSecrets({ log, states, reports, diagnostics, notices }: Shell, error: Error) {
  // Log lines are written to the file later than they are remembered, so without this flush the
  // search could miss the latest ones.
  await log.flushDesktopLogBufferAsync();
  const texts = [
    readFileSync(log.path, 'utf8'),
    error.message,
    JSON.stringify([states, reports, diagnostics, notices]),
  ];
  for (const text of texts) {
    // A redacted value starts with a bracket: `TOKEN=[REDACTED]` passes, while `TOKEN=abc` fails
    // the test.
    assert.doesNotMatch(text, /ada\.lovelace|TOKEN=(?!\[)|Bearer (?!\[)/);
    assert.ok(!text.includes(RUNTIME_TOKEN));
  }
}

/** The start fails with this error, reports it once, and fails in the same way until it is reset. */
async function assertFailure(shell: Shell, expected: { error: RegExp; reason: string }): Promise<Error> {
  const { backend, states, diagnostics, reports } = shell;
  // Both handlers go into one `then`, so the failure raised when the start succeeds isn't caught
  // by the second handler and mistaken for the expected error.
  const failure = await backend.startQuor().then(
    () => assert.fail('the start must fail'),
    (error: Error) => error,
  );
  assert.match(failure.message, expected.error);
  const final = states.at(-1);
  assert.deepEqual(
    [final?.phase, final?.message, final?.error, final?.running],
    ['backend.error', `Desktop boot failed: ${failure.message}`, failure.message, false],
  );
  const shown = states.length;
  // Compared by identity: the later caller gets the very same error object, not a second failure
  // with an equal message.
  await assert.rejects(backend.freshGatewayWsUrl(), (again) => again === failure);
  assert.equal(states.length, shown, 'a latched failure starts nothing');
  // The report travels over HTTP and the child ends in its own time, so both can lag behind the
  // rejection. The exact comparisons below come after these waits, so that a duplicate has had
  // time to show up.
  await until('the report', () => reports.length > 0);
  await until('the backend to end', () => backendsOf(shell.home).length === 0);
  assert.deepEqual(
    diagnostics.map((one) => one.reason),
    [expected.reason],
  );
  assert.deepEqual(
    reports.map((one) => one.errorCode),
    [expected.reason],
  );
  await assertNoSecrets(shell, failure);
  return failure;
}

test('one backend serves every caller, and the next one after a crash has new secrets', async (t) => {
  const shell = await shellWithoutWindow(t, { commands: [{ wait: 0.7 }] });
  const { backend, home, folder, notices, diagnostics, reports, log, progress } = shell;
  // The child waits 0.7 seconds before it listens, so the second call comes while the first start
  // is still under way. Both must get the same connection object, and only one process may exist.
  const [first, second] = await Promise.all([backend.ensureBackend(), backend.ensureBackend()]);
  assert.equal(first, second);
  assert.equal(backendsOf(home).length, 1);
  assert.match(first.token, /^[\w-]{43}$/);
  assert.equal(first.wsUrl, `${first.baseUrl.replace('http', 'ws')}/api/ws?token=${first.token}`);
  assert.deepEqual(
    [progress.state.phase, progress.state.progress, progress.state.running],
    ['backend.ready', 94, true],
  );

  const env = (await backend.api({ path: '/api/dev/env' })) as Record<string, string>;
  assert.equal(env.TERMINAL_CWD, folder);
  assert.equal(env.QUOR_BROWSER_RUNTIME, 'electron');
  assert.equal(env.ELECTRON_BROWSER_RUNTIME_TOKEN, RUNTIME_TOKEN);
  assert.match(env.QUOR_DESKTOP_DIAGNOSTIC_VERIFY_KEY ?? '', /^[\w-]{59}$/);
  const privatePath = '/api/support/diagnostics/internal/preview';
  await backend.callPrivateDiagnosticBackend(privatePath, { method: 'GET' });
  // The same path has just worked through the private call. The ordinary one must be refused, so
  // that whoever can use `api` doesn't get at the internal diagnostics.
  await assert.rejects(backend.api({ path: privatePath }), { statusCode: 403 });

  await assert.rejects(backend.api({ path: '@127.0.0.1:1/api/status' }), /Not a path on the Quor backend/);
  await backend.api({ path: '/api/dev/say', method: 'POST', body: { answer: '/api/x', status: 404, body: 'no x' } });
  await assert.rejects(backend.api({ path: '/api/x' }), { message: '404: no x', statusCode: 404 });

  const secrets = `token=${first.token} ${RUNTIME_TOKEN} ${EMAIL}`;
  // The secrets are printed just before the exit, so they go through the log on the same way as
  // the last words of a crashing backend.
  await backend.api({ path: '/api/dev/say', method: 'POST', body: [{ print: `${secrets}\n` }, { exit: 3 }] });
  await until('the exit notice', () => notices.length > 0);
  assert.deepEqual(notices, [{ code: 3, signal: null }]);
  await until('the report', () => reports.length > 0);
  assert.deepEqual([diagnostics.map((one) => one.reason), diagnostics[0]?.exitCode], [['unexpected-exit'], 3]);

  // After a crash there is no latched failure, so another start works without a reset. It makes a
  // new token, and the private call must work with the new child too.
  const next = await backend.ensureBackend();
  assert.notEqual(next.token, first.token);
  await backend.callPrivateDiagnosticBackend(privatePath, { method: 'GET' });
  await log.flushDesktopLogBufferAsync();
  const text = readFileSync(log.path, 'utf8');
  for (const secret of [first.token, RUNTIME_TOKEN, EMAIL]) assert.ok(!text.includes(secret));
});

test('a backend that never gets ready is stopped, by force if need be', async (t) => {
  // The 503 keeps the backend from counting as ready, and its body is quoted in the error. It
  // carries an address and a bearer value so that the redaction of quoted answers is tested too.
  const status = { answer: '/api/status', status: 503, body: `warming up for ${EMAIL}, Authorization: Bearer abc` };
  const shell = await shellWithoutWindow(t, {
    commands: [{ ignore: 'SIGTERM' }, status],
    readyTimeoutMs: 3000,
    killAfterMs: 300,
  });
  const error = /^Quor backend did not become ready: 503: warming up for \[REDACTED_EMAIL\]/;
  await assertFailure(shell, { error, reason: 'startup-error' });
  // The child ignores SIGTERM, so only the SIGKILL that follows after 300 ms can end it.
  await until('the exit', () => shell.log.recentLines(5).includes('[quor] Quor backend exited (SIGKILL)'));
  // The shell ended this child itself, so there is no exit notice, and the one diagnostic is that
  // of the failed start.
  assert.deepEqual([shell.notices.length, shell.diagnostics.length], [0, 1]);
});

test('a shell leaves alone the port of another one whose backend does not listen yet', async (t) => {
  const slow = await shellWithoutWindow(t, { commands: [{ wait: 1 }] });
  const first = slow.backend.ensureBackend();
  // In this phase the child runs but doesn't listen yet, so its port still looks free to anyone
  // who tries to bind it. The second shell has to find out in another way that it is spoken for.
  await until('the first child to run', () => slow.progress.state.phase === 'backend.wait');
  const second = await (await shellWithoutWindow(t)).backend.ensureBackend();
  assert.notEqual((await first).baseUrl, second.baseUrl);
});

test('a backend that ends before it is ready is quoted', async (t) => {
  // Three lines: an address, a token and a harmless last line. The first two must be redacted,
  // while the third has to reach the error message intact.
  const words = `Traceback for ${EMAIL}\nQUOR_TOKEN=${RUNTIME_TOKEN}\nModuleNotFoundError: no attribute`;
  const shell = await shellWithoutWindow(t, { commands: [{ print: words, to: 'stderr' }, { exit: 1 }] });
  const { message } = await assertFailure(shell, {
    error: /^Quor backend exited before it became ready \(1\)\. Log: /,
    reason: 'startup-exit',
  });
  assert.ok(message.includes(`Log: ${shell.log.path}\n`));
  assert.match(message, /\[quor\] ModuleNotFoundError: no attribute\n/);
  assert.deepEqual(shell.notices, [{ code: 1, signal: null }]);
  assert.equal(shell.diagnostics[0]?.exitCode, 1);
});

test('an interpreter that vanishes after its probe is a spawn error', async (t) => {
  const shell = await shellWithoutWindow(t);
  const python = join(shell.folder, 'python');
  // The script deletes itself on its first run and then becomes the real interpreter. The probe
  // therefore succeeds, and the spawn after it finds no file. The real path is written into the
  // script here, before the variable is pointed at the script.
  writeFileSync(python, `#!/bin/sh\nrm "$0"\nexec ${shell.installation.machine.env.QUOR_DESKTOP_PYTHON} "$@"\n`);
  chmodSync(python, 0o755);
  shell.installation.machine.env.QUOR_DESKTOP_PYTHON = python;
  await assertFailure(shell, { error: /^spawn .*python ENOENT$/, reason: 'spawn-error' });
  // No process ever ran, so there is neither an exit code nor a signal; the notice carries the
  // error text instead.
  assert.deepEqual(
    shell.notices.map((notice) => [notice.code, notice.signal]),
    [[null, null]],
  );
  assert.match(shell.notices[0]?.error ?? '', /ENOENT/);
});

test('without an interpreter, or with a broken import, there is no backend', async (t) => {
  const missing = { error: /^未找到 Quor 后端。开发模式请设置 QUOR_DESKTOP_QUOR_ROOT/, reason: 'startup-error' };
  await t.test('no interpreter', async (t) => {
    // With no interpreter configured, a `PATH` that leads nowhere keeps one that is installed on
    // the machine from being found.
    await assertFailure(await shellWithoutWindow(t, { env: { PATH: '/nowhere', QUOR_DESKTOP_PYTHON: '' } }), missing);
  });
  await t.test('broken import', async (t) => {
    const shell = await shellWithoutWindow(t);
    const root = join(shell.folder, 'broken');
    cpSync(DEV_BACKEND, root, { recursive: true });
    // Replaces a module in a copy of the backend, so the folder still looks complete and only the
    // import probe can tell that it is broken. The address in the error checks that the probe's
    // output is redacted.
    writeFileSync(join(root, 'uvicorn.py'), `raise ImportError("no wheel for ${EMAIL}")\n`);
    shell.installation.machine.env.QUOR_DESKTOP_QUOR_ROOT = root;
    await assertFailure(shell, missing);
    // The page gets the same message in both cases, so the log is the place that tells why a
    // source was passed over.
    const log = shell.log.recentLines(300).join('\n');
    assert.match(log, /Quor source at .*broken import probe failed: Traceback/);
    assert.match(log, /Ignoring Quor source at .*broken: backend import probe failed for /);
  });
});

async function occupy(port: number): Promise<Server> {
  const server = createServer();
  // Rejects if the port is taken, which is how the caller learns that it has to look elsewhere.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return server;
}

/** Takes three neighbouring ports. None is one that the system hands out, or another test could get it as soon as it is free. */
async function occupyThree(t: TestContext) {
  for (;;) {
    // The floor lies between 10,000 and 29,999, so the highest port that can be tried is 30,001.
    const floor = 10_000 + Math.floor(Math.random() * 20_000);
    // Waits for all three even if one fails. With `Promise.all`, the servers that did get their
    // port would be lost and never closed.
    const taken = await Promise.allSettled([0, 1, 2].map((offset) => occupy(floor + offset)));
    const servers = taken.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []));
    // Registered in each round, so that ports taken in a round that failed are given back as well
    // when the test ends.
    t.after(() => {
      for (const server of servers) server.close();
    });
    if (servers.length === 3) return { floor, ceiling: floor + 2, servers };
  }
}

test('taken ports are passed over until none is left, and a reset gives another try', async (t) => {
  const { floor, ceiling, servers } = await occupyThree(t);
  const shell = await shellWithoutWindow(t, { ports: { floor, ceiling } });
  const error = new RegExp(`^No free localhost port in ${floor}-${ceiling}$`);
  await assertFailure(shell, { error, reason: 'startup-error' });

  // Frees the middle port alone. With a floor of 12,000, the range 12,000-12,002 then has just
  // 12,001 left, and the backend must pass over 12,000 to get there.
  await new Promise((resolve) => servers[1]?.close(resolve));
  // The failure is latched, so a free port alone would change nothing; the reset lets the next
  // call start again.
  assert.deepEqual(shell.backend.resetBootstrap(), { ok: true });
  assert.equal((await shell.backend.ensureBackend()).baseUrl, `http://127.0.0.1:${floor + 1}`);
});

test('a reset in the middle of a start leaves no trace, and the next start waits for the old child', async (t) => {
  const shell = await shellWithoutWindow(t, {
    commands: [{ ignore: 'SIGTERM' }, { print: 'deaf from now on\n' }, { wait: null }],
    killAfterMs: 700,
  });
  const { backend, home, states, notices, diagnostics, reports } = shell;
  // The check is attached at once, since the rejection comes while the test is busy with other
  // steps and would otherwise count as unhandled.
  const interrupted = assert.rejects(backend.startQuor(), /reset/);
  await until('the child to be deaf', () => shell.log.recentLines(5).join().includes('deaf from now on'));
  const [old] = backendsOf(home);
  // The next child must start normally, so the commands are emptied before the reset and the new
  // start.
  shell.installation.machine.env.QUOR_DEV_BACKEND = '[]';
  backend.resetBootstrap();
  const next = backend.startQuor();
  await interrupted;
  let most = 0;
  // Samples the processes every 5 ms. The old child lives up to 700 ms after the reset, so a start
  // that didn't wait for it would show two at a time.
  const watch = setInterval(() => {
    most = Math.max(most, backendsOf(home).length);
  }, 5);
  await next.finally(() => clearInterval(watch));
  assert.equal(most, 1);
  assert.notEqual(backendsOf(home)[0], old);
  assert.ok(states.every((state) => state.phase !== 'backend.error'));
  assert.deepEqual([notices, diagnostics, reports], [[], [], []]);
});

test('a start that is called off before it begins never shows up', async (t) => {
  const { backend, states } = await shellWithoutWindow(t);
  const start = backend.startQuor();
  // Called in the same turn as the start, before any of its asynchronous steps can go on. No
  // progress state may have been sent by then.
  backend.resetBootstrap();
  await assert.rejects(start, /reset/);
  assert.deepEqual(states, []);
});

test('a quit in the middle of a start ends it, before and after the spawn', async (t) => {
  // The first setup slows the start down with fake boot steps, so that it can be caught before
  // there is a child. The second has a child that never listens.
  const phases: [phase: string, setup: ShellSetup][] = [
    ['backend.resolve', { env: { QUOR_DESKTOP_BOOT_FAKE: '1', QUOR_DESKTOP_BOOT_FAKE_STEP_MS: '200' } }],
    ['backend.wait', { commands: [{ wait: null }] }],
  ];
  for (const [phase, setup] of phases) {
    await t.test(phase, async (t) => {
      const { backend, home, quit, progress, notices, diagnostics, reports } = await shellWithoutWindow(t, setup);
      const start = assert.rejects(backend.startQuor(), /quitting/);
      await until(phase, () => progress.state.phase === phase);
      // The flag is set before the stop, so that whatever the stop wakes up already sees that the
      // app is quitting.
      quit.requested = true;
      backend.stopForQuit();
      await start;
      await until('the child to end', () => backendsOf(home).length === 0);
      await assert.rejects(backend.startQuor(), /quitting/);
      // The phase stays where the quit found it: neither the interrupted start nor the refused one
      // turns into an error on the page.
      assert.equal(progress.state.phase, phase);
      assert.deepEqual([notices, diagnostics, reports], [[], [], []]);
    });
  }
});
