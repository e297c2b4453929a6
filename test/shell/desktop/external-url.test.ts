/*
 * Checks which addresses `openExternalUrl` hands to the desktop and what it does when opening
 * fails afterwards. The callbacks built by `desktop` and the log write into one array, so a single
 * comparison covers both the calls and their order. The answer tells only that an address was
 * handed on, which is why a later failure still goes with `true` and shows up in the log alone.
 * For WSL, a small model of the command interpreter reads the escaped text back and compares it
 * with the address.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type ExternalUrlOptions, literalForCmd, openExternalUrl } from '../../../src/shell/desktop/external-url.js';

/**
 * An Error as an answer makes that callback reject or throw. A text for `openPath` is resolved
 * normally and still counts as a failure, as with 'no viewer' below.
 */
function desktop(answers: { openExternal?: Error; openPath?: string | Error; show?: Error; isWsl?: boolean } = {}) {
  const calls: unknown[] = [];
  const outcome = async (value: string | Error | undefined) => {
    if (value instanceof Error) throw value;
    return value ?? '';
  };
  const options: ExternalUrlOptions = {
    shell: {
      openExternal: async (url) => {
        calls.push(['open', url]);
        await outcome(answers.openExternal);
      },
      openPath: (path) => {
        calls.push(['open path', path]);
        return outcome(answers.openPath);
      },
      showItemInFolder: (path) => {
        calls.push(['reveal', path]);
        if (answers.show) throw answers.show;
      },
    },
    isWsl: answers.isWsl ?? false,
    log: (text) => calls.push(text),
  };
  const open = async (url: unknown) => {
    const handedOn = openExternalUrl(url, options);
    // Failures arrive after the answer. Waiting one turn lets their handlers write to `calls`
    // before the test compares it; without it the log lines could be missing.
    await nextTurn();
    return handedOn;
  };
  return { open, calls, options };
}

test('only web, mail and usable file addresses leave the shell', async () => {
  const { open, calls } = desktop();
  // Beside other schemes and values that are not text, the list has file addresses that turn bad
  // only when decoded: `%3F` becomes a question mark, which gives a Windows device path, and `%00`
  // becomes a null character.
  const refused = [
    '',
    'page.html',
    'ftp://a/b',
    'data:text/html,x',
    'javascript:alert(1)',
    'file:////%3F/C:/x',
    'file:///a%00b',
    null,
    7,
  ];
  for (const url of refused) assert.equal(await open(url), false, String(url));
  // The log shares this array, so a refusal is silent as well.
  assert.deepEqual(calls, []);
  // Web addresses are handed on in normal form, trimmed and with a lower-case host. File addresses
  // become plain paths and take the `openPath` way.
  for (const url of [' HTTPS://Example.com ', 'mailto:a@b.c', 'file:///home/me/.env'])
    assert.equal(await open(url), true);
  assert.deepEqual(calls, [
    ['open', 'https://example.com/'],
    ['open', 'mailto:a@b.c'],
    ['open path', '/home/me/.env'],
  ]);
});

test('what fails later is logged, and a file that does not open is revealed', async () => {
  const broken = desktop({
    openExternal: new Error('no browser'),
    openPath: 'no viewer',
    show: new Error('no manager'),
  });
  assert.equal(await broken.open('https://a.example/'), true);
  assert.equal(await broken.open('file:///a'), true);
  assert.deepEqual(broken.calls, [
    ['open', 'https://a.example/'],
    '[link] openExternal failed: no browser',
    ['open path', '/a'],
    '[file] openPath failed: no viewer; revealing in folder instead',
    ['reveal', '/a'],
    '[file] showItemInFolder failed: no manager',
  ]);
  // When `openPath` rejects, this line is the last entry, so no reveal follows, unlike the case
  // where it resolves with a text.
  const refusing = desktop({ openPath: new Error('denied') });
  await refusing.open('file:///a');
  assert.equal(refusing.calls.at(-1), '[file] openPath rejected: denied');
});

test('inside WSL the Windows host gets the address as one literal text', async () => {
  const { open, calls, options } = desktop({ isWsl: true });
  // Keeps the failure callback so that the test can report the failure itself, after the start has
  // been noted.
  let failed: (error: unknown) => void = () => {};
  options.startProgram = (file, args, onFailure) => {
    calls.push([file, ...args]);
    failed = onFailure;
  };
  await open('https://a.example/?b&c');
  failed(new Error('no interop'));
  // Only the program's argument carries the caret, `b^&c`. The log and the fallback get the
  // address without it.
  assert.deepEqual(calls, [
    '[link] opening via WSL→Windows: https://a.example/?b&c',
    ['cmd.exe', '/c', 'start', '', 'https://a.example/?b^&c'],
    '[link] cmd.exe start failed: no interop; falling back to xdg-open',
    ['open', 'https://a.example/?b&c'],
  ]);

  // These bring separators, a caret, variable references, spaces and quotes. A caret must itself
  // be doubled, so that `y^^z` is read back as `y^z`.
  const urls = ['https://a/?x=1&calc|y^z', 'https://a/?%PATH:~0,5%%20%&calc', 'mailto:a@b?subject="x" & calc %OS%'];
  for (const url of urls) {
    const literal = literalForCmd(url);
    assert.doesNotMatch(literal, /[\s"]/);
    // A percent sign may only be followed by a caret, as in `%^PATH`, so the interpreter finds no
    // variable to replace. The caret vanishes in the second pass.
    assert.doesNotMatch(literal, /%[^^]/, 'no variable has a name that begins with a caret');
    assert.equal(asCmdReads(literal), url.replaceAll(' ', '%20').replaceAll('"', '%22'));
  }
});

/** The interpreter's second pass: a caret makes the next character plain, and a plain separator ends the command. */
function asCmdReads(text: string): string {
  let read = '';
  // Stopping at a bare separator shortens the result, so a missing caret breaks the comparison:
  // `x=1&calc` would be read as `x=1`.
  for (let index = 0; index < text.length && !'&|<>'.includes(text.charAt(index)); index += 1) {
    if (text.charAt(index) === '^') index += 1;
    read += text.charAt(index);
  }
  return read;
}
