import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';

const MODULE = '../../src/browser-runtime/pipeline-log.js';
let instances = 0;

/** The module as a new process finds it, with a Quor home of its own. */
async function start(context: TestContext, variables: Record<string, string | undefined>) {
  const home = mkdtempSync(join(tmpdir(), 'quor-pipeline-'));
  const saved = { ...process.env };
  Object.assign(process.env, { QUOR_HOME: home }, variables);
  for (const [name, value] of Object.entries(variables)) if (value === undefined) delete process.env[name];
  context.after(() => {
    process.env = saved;
    rmSync(home, { recursive: true });
  });
  const printed: string[] = [];
  context.mock.method(console, 'log', (text: string) => printed.push(text));
  instances += 1;
  const log = (await import(`${MODULE}?${instances}`)) as typeof import('../../src/browser-runtime/pipeline-log.js');
  const file = join(home, 'dom-pipeline.log');
  return { log, home, file, printed, written: () => readFileSync(file, 'utf8') };
}

test('the switch is read once', async (context) => {
  const cases: [variables: Record<string, string | undefined>, isOn: boolean][] = [
    [{ QUOR_DOM_PIPELINE_LOG: ' OFF ', QUOR_DESKTOP_DEV_SERVER: 'http://ui/' }, false],
    [{ QUOR_DOM_PIPELINE_LOG: 'yes' }, true],
    [{ QUOR_DOM_PIPELINE_LOG: undefined, QUOR_DESKTOP_DEV_SERVER: 'http://ui/' }, true],
  ];
  for (const [variables, isOn] of cases) {
    const { log } = await start(context, variables);
    assert.equal(log.enabled(), isOn, JSON.stringify(variables));
    process.env.QUOR_DOM_PIPELINE_LOG = isOn ? '0' : '1';
    assert.equal(log.enabled(), isOn);
  }
});

test('an observation is written as short summaries, to the file and to the output alike', async (context) => {
  const { log, file, printed, written } = await start(context, { QUOR_DOM_PIPELINE_LOG: '1' });
  log.begin('s#t1', 'http://a/');
  log.stage(1, 'collect', null, {
    url: 'x'.repeat(70),
    list: [1, 2],
    nested: { count: 3, isOpen: true, name: 'left out' },
    bare: { name: 'left out' },
    nothing: null,
    run: () => {},
  });
  log.stage(2, 'parse', `a\n${'b'.repeat(248)}`, ['one', 'two']);
  const broken = Object.defineProperty({}, 'field', { enumerable: true, get: () => assert.fail() });
  log.stage(3, 'merge', broken, 7);
  log.sample('element', { tag: 'a', gone: undefined, box: { x: 1 }, parent: null, text: 'l\n2' }, 2);
  log.sample('page', 'abc', 2);
  log.final(Array.from({ length: 13 }, (_, line) => `line ${line}`).join('\n'));

  const text = written();
  assert.equal(text, `${printed.join('\n')}\n`);
  assert.deepEqual(text.split('\n').slice(0, 16), [
    '',
    '▼'.repeat(60),
    'DOM 流水线 · observe(s#t1)  http://a/',
    '▼'.repeat(60),
    '[1] collect',
    '     入: —',
    `     出: {url="${'x'.repeat(60)}…", list[2], nested{count=3 isOpen=true}, bare{…}, nothing=null}`,
    '[2] parse',
    `     入: "a\\n${'b'.repeat(198)}…"(250 字符)`,
    '     出: 数组[2] 样本: "one"',
    '[3] merge',
    '     入: <brief失败>',
    '     出: 7',
    '     ◦ element:',
    '         tag: "a"',
    '         box: {"x":1}',
  ]);
  assert.deepEqual(text.split('\n').slice(16, 23), [
    '         parent: null',
    '         text: "l\\n…"',
    '     ◦ page:',
    'ab…(共 3 字符)',
    '▲'.repeat(60),
    '最终回传 Python 的 dom(= 发给 LLM 的那串)· 13 行 / 93 字符:',
    'line 0',
  ]);
  assert.match(text, /line 11\n… \(共 13 行 \/ 93 字符,完整内容见 llm-io\.log 的工具结果\)\n▲{60}\n$/);
  assert.equal(statSync(file).mode & 0o777, 0o600);
});

test('no password is written, however it stands there', async (context) => {
  const { log, written } = await start(context, { QUOR_DOM_PIPELINE_LOG: '1' });
  const field = {
    type: 'text',
    value: 'secret',
    attributes: { type: 'Password', 'aria-valuetext': 'secret', id: 'p' },
  };
  log.stage(1, 'fields', { ...field, type: 'PASSWORD', text: 'secret' }, [field]);
  log.sample('element', { ...field, children: [field] });
  log.sample('text', '[1]<input type=password value=secret>');
  log.final(`[1]<input type='password' value=secret>\n[2]<input type="text" value=open>`);
  assert.doesNotMatch(written(), /secret/);
  assert.match(written(), /\n\*\*\*\n\[2\]<input type="text" value=open>\n/);
});

test('what can not be written disturbs nobody', async (context) => {
  const { log, home, file, printed } = await start(context, { QUOR_DOM_PIPELINE_LOG: '1' });
  const other = join(home, 'other');
  writeFileSync(other, 'untouched');
  symlinkSync(other, file);
  log.begin('s');
  assert.deepEqual([printed.length, readFileSync(other, 'utf8')], [1, 'untouched']);
});
