/*
 * Talks to the agent through the composer of the running shell, as a person would, and checks its
 * answers against the tabs, the pages and the requests that reach the site. The development
 * backend takes plain commands such as “open” or “look”. One shell serves all tests, so tabs
 * opened by one are still there in the next, and the last test ends the backend and has to stay
 * last.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type RunningShell, startShell } from '../harness/shell.js';
import { type Site, startSite } from '../harness/site.js';
import { until } from '../harness/until.js';

let shell: RunningShell;
let site: Site;
before(async () => {
  site = await startSite({
    '/menu': `<title>Menu</title><a href="/order">Order</a> <button onclick="alert('Not today')">Book a table</button>`,
    '/pizza': `<title>Pizza</title><form action="/eaten"><label>Name <input id="name" name="name" value="old"></label>
      <select id="size" name="size"><option>Small<option>Large</select><button id="order">Order</button></form>
      <label>Code <input id="code" maxlength="3"></label>`,
  });
  shell = await startShell();
  await shell.ui.evaluate(`quorDesktop.windowControls.setProfile('workspace')`);
  await shell.ui.evaluate('void location.reload()');
});
after(async () => {
  // The shell is missing when its start has failed; the comparison then reports that here.
  assert.equal(await shell?.stop(), 0);
  await site.close();
});

/** One line to the agent, and what it says to it. */
async function say(text: string): Promise<string> {
  const answers = `document.querySelectorAll('.messages article:not(.own) p')`;
  // The answers so far are counted before anything is typed. With three there, the new one is at
  // index 3, and an equal answer from earlier can't be taken for it.
  const before = await shell.ui.evaluate<number>(`${answers}.length`);
  await shell.type(text);
  await shell.press('Enter');
  // The sign “…” stands for an answer that is not there yet as well as for one whose text is still
  // to come.
  const last = () => shell.ui.evaluate<string>(`${answers}[${before}]?.textContent ?? '…'`);
  await until(`an answer to ${text}`, async () => (await last()) !== '…');
  return last();
}

test('the agent opens, moves, lists and closes tabs beside the conversation, as it is told', async () => {
  const field = `document.activeElement?.matches('.composer textarea')`;
  const connected = `document.querySelector('#status').dataset.state === 'connected'`;
  // Typing goes to whatever has the focus, so both the field and the connection have to be ready
  // first.
  await until('the agent can be asked', () => shell.ui.evaluate(`${field} && ${connected}`));
  const url = site.url('/menu');
  assert.match(await say(`open ${url}`), /^Menu is open: /);
  await until('the page is shown', async () => (await shell.views()).some((view) => view.visible && view.url === url));
  assert.match(await say(`open ${site.url('/order')}`), /^\/order is open: /);
  assert.match(await say('tabs'), /^0 {2}Menu .*\n1 {2}\/order /);
  if (process.env.QUOR_PICTURE) await shell.picture(process.env.QUOR_PICTURE);
  assert.match(await say(`go ${site.url('/bill')}`), /^The tab shows /);
  assert.match(await say('back'), /^Back at /);
  // The tab began at /order and went to /bill, so one step back uses up its history.
  assert.equal(await say('back'), 'There is no earlier page.');
  assert.match(await say('look'), /\[Start of page\]\n\/order\n\[End of page\]$/);
  assert.equal(await say('read'), '/order');
  // Chromium refuses port 9 by itself, so no server is needed for a page that fails.
  assert.match(await say('go a.localhost:9'), /^ERR_UNSAFE_PORT \(-312\)/);
  assert.equal(await say('close 1'), 'The tab is closed.');
  // Closing tab 1 has left only this one.
  assert.equal(await say('close 0'), 'The last tab stays open.');
  assert.equal(await say('close x'), 'tab not found: x');
  assert.equal(await say('open a.localhost:9'), 'The page could not be opened.');
  assert.equal(await say('Good morning.'), 'Good morning.');
});

test('the agent fills in a form and sends it, and tells when a field holds something else', async () => {
  await say(`open ${site.url('/pizza')}`);
  const page = await say('look');
  // Takes the number from a line such as “[12]<input id=name”, which gives 12. The numbers belong
  // to this look at the page.
  const indexOf = (id: string) => new RegExp(`\\[(\\d+)\\]<\\w+ id=${id}`).exec(page)![1];
  assert.equal(await say(`type ${indexOf('name')} Ann Lee, 2nd floor`), 'Typed.');
  // The field takes three characters, so 12345 becomes 123, and the agent has to say so instead of
  // “Typed.”
  assert.match(await say(`type ${indexOf('code')} 12345`), /something else of it, with 3 characters/);
  if (process.env.QUOR_PICTURE) await shell.picture(process.env.QUOR_PICTURE);
  assert.match(await say('look'), /id=name .*value=Ann Lee, 2nd floor [\s\S]* id=code .*value=123 /);

  assert.equal(await say(`choose ${indexOf('size')} Large`), 'Chosen: Large');
  // The code field still differs from the 12345 that was asked for, which holds the form back.
  // Typing 123 below settles it.
  assert.match(await say(`submit ${indexOf('order')}`), /^Not sent: .* did not match the requested text/);
  assert.equal(await say(`type ${indexOf('code')} 123`), 'Typed.');
  assert.equal(await say(`submit ${indexOf('order')}`), 'Sent. The tab shows: /eaten');
  const orders = site.requests.filter((request) => request.includes('/eaten'));
  // One request for two attempts, so the refused one sent nothing. The code is not in it because
  // its field lies outside the form.
  assert.deepEqual(orders, ['GET /eaten?name=Ann+Lee%2C+2nd+floor&size=Large']);
});

test('the agent clicks, and tells where that has led', async () => {
  await say(`open ${site.url('/menu')}`);
  const page = await say('look');
  // Here the elements have no id, so the number is found by the text on the line after the tag.
  const indexOf = (text: string) => new RegExp(`\\[(\\d+)\\]<[^\\n]*\\n\\s*${text}`).exec(page)![1];
  assert.equal(await say(`click ${indexOf('Book')}`), 'Clicked Book a table.\nThe page said: Not today');
  if (process.env.QUOR_PICTURE) await shell.picture(process.env.QUOR_PICTURE);
  assert.match(await say(`click ${indexOf('Order')}`), /^Clicked Order\./);
  const order = site.url('/order');
  await until('the order is shown', async () =>
    (await shell.views()).some(({ visible, url }) => visible && url === order),
  );
  // The number comes from the menu page, which the tab has left.
  assert.match(await say(`click ${indexOf('Order')}`), /^Element index \d+ does not exist /);
});

test('a turn that its backend leaves open ends by itself', async () => {
  const turn = async () => (await shell.rpc('controlState', 'quor-dev')).body as { result: { active: boolean } };
  // Nobody ends this control, so only the end of the backend can.
  await shell.rpc('beginControl', 'quor-dev', { controlId: 'unfinished' });
  assert.equal((await turn()).result.active, true);
  await shell.backend.say({ exit: 1 }).catch(() => {
    // It may be gone before it has answered.
  });
  await until('the turn has ended', async () => !(await turn()).result.active);
});
