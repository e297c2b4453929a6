/*
 * Fixes what redactDiagnosticText hides, what it leaves alone, where it cuts and how its cost
 * grows. A table of short texts covers the rules one by one, with near misses among the secrets.
 * The later tests feed it long texts, where the result must match that of short pieces and the
 * time must stay in proportion to the length.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactDiagnosticText } from '../../src/support/index.js';

/**
 * Repeats the four characters and cuts to length: word(6) gives aB3xaB.
 */
const word = (length: number) => 'aB3x'.repeat(length).slice(0, length);
const gitToken = `ghp_${word(24)}`;
const awsKey = `AKIA${word(16).toUpperCase()}`;
const jwt = `eyJ${word(12)}.${word(20)}.${word(16)}`;
const apiKey = `sk-${word(20)}`;

test('hides what is private and keeps the rest', () => {
  // Near misses must stay readable: an AWS key with one character too many, an eyJ part that is
  // too short, a home folder with nothing after it. Object.create(null) has no toString, so a
  // plain String() would throw on it.
  const cases: [text: unknown, expected: string][] = [
    [null, ''],
    [undefined, ''],
    [0, '0'],
    [Object.create(null), '[object Object]'],
    ['listening on port 9120', 'listening on port 9120'],
    [`push with ${gitToken}.`, 'push with [REDACTED_TOKEN].'],
    [`id ${awsKey}`, 'id [REDACTED_AWS_KEY]'],
    [`id ${awsKey}0`, `id ${awsKey}0`],
    [`<${jwt}> a.b.c`, '<[REDACTED_JWT]> a.b.c'],
    [`eyJshort.${jwt}`, 'eyJshort.[REDACTED_JWT]'],
    [`using ${apiKey}, done`, 'using [REDACTED_KEY], done'],
    ['Authorization: Basic abc def\nnext', 'Authorization=[REDACTED]\nnext'],
    ['set-cookie: a=b; c=d\r\nnext', 'Cookie=[REDACTED]\r\nnext'],
    ['sent bearer  a.b_c~d+e/f=- ok', 'sent Bearer [REDACTED] ok'],
    [`API_KEY : ${apiKey}; rest, kept`, 'API_KEY=[REDACTED]; rest, kept'],
    ['access_token=x my-token=x', 'access_token=x my-token=[REDACTED]'],
    ['GET https://a.example/b?c=d#e ok', 'GET https://a.example/b?[REDACTED]#e ok'],
    ['http://a.example/? http://b.example', 'http://a.example/? http://b.example'],
    ['Prompt: tell me\nnext', 'Prompt:[CONTENT REDACTED]\nnext'],
    ['tool-arguments = {"a":1}', 'tool-arguments =[CONTENT REDACTED]'],
    ['prompts: two, errormessage: x', 'prompts: two, errormessage: x'],
    ['mail (first.last+tag@mail.example.com)!', 'mail ([REDACTED_EMAIL])!'],
    ['a@b.com-x@y.org @home a@b', '[REDACTED_EMAIL][REDACTED_EMAIL] @home a@b'],
    ['/Users/ann/x /home/ann/y /home/ann', '~/x ~/y /home/ann'],
    ['C:\\Users\\Ann\\x', 'C:~\\x'],
  ];
  for (const [text, expected] of cases) assert.equal(redactDiagnosticText(text), expected);
});

test('cuts at the cap', () => {
  assert.equal(redactDiagnosticText('a'.repeat(2500)), `${'a'.repeat(2000)}…`);
  // 300,000 characters go in; the cap of 262,144 and the one ellipsis come out.
  assert.equal(redactDiagnosticText('a b'.repeat(100_000), 262_144).length, 262_145);
});

test('redacts a long text as it would a short one, secrets across line ends included', () => {
  // In several pieces a line end parts the label from its secret, so working line by line would
  // miss them.
  const lines = [
    'plain text',
    `token:\n${apiKey}`,
    `Bearer\n${word(30)}`,
    'password\n= hidden',
    'prompt\n\n: hidden text',
    'ann@mail.example.com',
  ];
  let long = '';
  let expected = '';
  for (let index = 0; long.length < 200_000; index++) {
    // The run of up to six dashes shifts the pieces against any fixed position, so a secret may
    // lie across any point where a long text might be divided.
    const line = `${lines[index % lines.length]}\n.${'-'.repeat(index % 7)}\n`;
    long += line;
    expected += redactDiagnosticText(line);
  }
  // Infinity lifts the cap for the long text; the single pieces are far below the default one.
  assert.equal(redactDiagnosticText(long, Number.POSITIVE_INFINITY), expected);
});

test('takes linear time on every kind of run', () => {
  // A rule that starts again at every character takes minutes for one of these, and runs into the runner's time limit.
  const seeds = ['a-', 'a@', 'eyJ-', 'eyJaaaaaaa.', 'http://', 'sk-', 'a@b.cc_', 'a.', 'token ', '\n', '/Users/'];
  for (const seed of seeds) {
    // About two million characters for each seed. repeat drops the fraction where the length does
    // not divide evenly, as for the seed of seven.
    const redacted = redactDiagnosticText(seed.repeat(2_097_152 / seed.length), 262_144);
    assert.ok(redacted.length <= 262_145, JSON.stringify(seed));
  }
});
