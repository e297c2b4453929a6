/*
 * Uploads real files through a live browser and reads back from the page which input holds which
 * file. A folder with three small files is made before the tests and removed after them, and the
 * agent and site are shared. The main test runs on the form itself and on the same form in a
 * frame; it first fills all four inputs, then sends uploads that must be refused and checks that
 * nothing has changed.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../../harness/site.js';
import { type Agent, listBySelectors, startAgent } from '../../agent.js';

/**
 * Each control leads to its input in another way: directly, through a hidden input in the same
 * paragraph, or through the label around it. Unclear has no input of its own and several
 * elsewhere.
 */
const FORM = `<title>Files</title>
  <input type="file" aria-label="One"><input type="file" multiple aria-label="Many">
  <p><button>Attach</button><input type="file" hidden id="attached"></p>
  <label>Photo<input type="file" hidden></label>
  <button>Unclear</button>`;

let agent: Agent;
let site: Site;
let folder: string;
let letter: string;
let list: string;
let empty: string;
before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quor-upload-'));
  [letter, list, empty] = ['letter 1.txt', 'list.csv', 'empty'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  await Promise.all([writeFile(letter, 'Dear!'), writeFile(list, 'a,b\n\n'), writeFile(empty, '')]);
  site = await startSite({
    '/files': FORM,
    '/around': `<iframe id="other" width="900" height="500"></iframe><script>
      other.src = 'http://b.localhost:' + location.port + '/files'</script>`,
    '/shadow': `<button>Far away</button><div id="host"></div><script>
      host.attachShadow({ mode: 'closed' }).innerHTML = '<input type="file">'</script>`,
  });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
  await rm(folder, { recursive: true });
});

interface Element {
  index: number;
  text: string;
  tag: string;
  attributes: Record<string, string>;
}

for (const [session, path] of [
  ['page', '/files'],
  ['frame', '/around'],
] as const) {
  test(`files reach the input that is meant, or none (${session})`, async () => {
    const { run, ask } = agent;
    await run('newTab', session, { url: site.url(path) });
    await run('settle', session);
    // One observation serves the whole test, so the numbers must stay valid across all the
    // uploads.
    const { elements } = (await run('observe', session)) as { elements: Element[] };
    const indexOf = (name: string) => {
      // A name may be the text, the tag or the label of an element, and the first match wins;
      // "label" finds the Photo control by its tag.
      const found = elements.find(({ text, tag, attributes }) => [text, tag, attributes['aria-label']].includes(name));
      assert.ok(found, `${name} is not among ${JSON.stringify(elements.map(({ text }) => text))}`);
      return found.index;
    };
    const send = async (name: string, ...files: string[]) =>
      (await ask('upload', session, { index: indexOf(name), files })).body;
    /** What each input of the page holds. */
    const held = async () => {
      // Starting from the root of the Attach button reads the right document in the frame too.
      // Contents are trimmed, so list.csv with its two line ends gives "list.csv:a,b".
      const expression =
        '() => Promise.all(Array.from(this.getRootNode().querySelectorAll("input"), async ({ files }) => (await Promise.all(Array.from(files, async (file) => file.name + ":" + (await file.text()).trim()))).join()))';
      return (await run('element', session, { index: indexOf('Attach'), operation: 'evaluate', expression })).value;
    };

    const { result } = await send('One', letter);
    assert.deepEqual([result.uploaded, result.fileStats], [indexOf('One'), [{ path: letter, size: 5 }]]);
    // A strategy is reported only when the input had to be searched for, as for Attach below.
    assert.ok(result.backendNodeId > 0 && !result.strategy);
    await send('Many', list, letter);
    assert.equal((await send('Attach', letter)).result.strategy, 'nearby-selector');
    await send('label', list);
    // One entry for each input in document order: One, Many, attached and Photo. Many keeps the
    // files in the order they were sent.
    const all = ['letter 1.txt:Dear!', 'list.csv:a,b,letter 1.txt:Dear!', 'letter 1.txt:Dear!', 'list.csv:a,b'];
    assert.deepEqual(await held(), all);

    assert.match((await send('One', join(folder, 'missing'))).error, /does not exist/);
    assert.match((await send('Many', letter, empty)).error, /empty \(0 bytes\)/);
    assert.match((await send('One', relative('.', letter))).error, /whole path/);
    assert.match((await send('One', letter, list)).error, /only one file/);
    assert.match((await send('Unclear', letter)).error, /Multiple file upload inputs match the selected element/);
    // None of the refused uploads may have emptied or replaced what an input held.
    assert.deepEqual(await held(), all);
  });
}

test('the only input is found in a closed shadow tree, and by an element that only the page lists', async () => {
  const { run } = agent;
  await run('newTab', 'shadow', { url: site.url('/shadow') });
  await run('settle', 'shadow');
  // The page lists only its button, since the input lies in a closed shadow tree. The upload
  // starts from that button and still has to reach the input.
  const [button] = await listBySelectors(agent, 'shadow');
  assert.equal(button?.text, 'Far away');
  const { fileStats } = await run('upload', 'shadow', { index: button.index, files: [letter] });
  assert.equal(fileStats.length, 1);
  const { elements } = await run('observe', 'shadow');
  const { index } = elements.find(({ type }: { type: string }) => type === 'file');
  const expression = '() => this.files[0].name';
  assert.equal((await run('element', 'shadow', { index, operation: 'evaluate', expression })).value, 'letter 1.txt');
});
