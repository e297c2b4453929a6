/*
 * Checks in a live browser that dropdowns of many kinds can be listed and chosen from, from plain
 * selects to scripted ones whose lists open late or outside their field. One agent and one site
 * are started before the tests and shared by them, while each call of open makes a tab with a
 * session name of its own. A choice first observes the page for the number of the element and then
 * sends the select command. The steps of the long test build on each other: its last part reads
 * from the page what the earlier choices left there.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../../harness/site.js';
import { type Agent, listBySelectors, startAgent } from '../../agent.js';
import { frameworkPages } from '../../frameworks.js';

/** The same lists in the page itself, in a closed shadow tree and in a frame of another site. */
const LISTS = `<title>Lists</title><div id="host"></div><script>
  const root = location.search ? host.attachShadow({ mode: 'closed' }) : host;
  window.heard = [];
  const tell = (event) => heard.push(event.type + ' ' + event.target.getAttribute('aria-label'));
  for (const type of ['mousedown', 'click', 'input', 'change']) root.addEventListener(type, tell);
  root.innerHTML = \`
    <select aria-label="Country"><option value="">-</option><option value="fr">France</option>
      <optgroup label="Closed" disabled><option>Atlantis</option></optgroup><option disabled>Narnia</option></select>
    <select aria-label="City"><option>-</option></select>
    <select aria-label="Stubborn"><option>Yes</option><option>No</option></select>
    <select aria-label="Toppings" multiple><option selected>Ham</option><option>Egg</option><option>Corn</option></select>
    <div role="dialog"><button aria-label="Size" role="combobox" aria-expanded="false">Choose</button>
      <input aria-label="Town" role="combobox" aria-controls="towns"><div id="towns" role="listbox"><i role="option">Bonn</i></div></div>
    <div class="ui dropdown" aria-label="Colour" tabindex="0"><span class="text">Red</span><div class="menu">
      <div class="item selected active" data-value="r">Red</div><div class="item" data-value="b">Blue</div></div></div>
    <input aria-label="Region" role="combobox" aria-controls="told" aria-expanded="true"><div>
      <div id="told" role="listbox" style="width: 0; height: 0; overflow: hidden"><i role="option">n</i></div>
      <p aria-selected="false" onclick="this.parentNode.previousSibling.value = this.textContent">North</p>
      <p aria-selected="false" class="item-disabled">South</p></div>
    <button aria-label="Taste" role="combobox" aria-expanded="false">Taste</button>
    <input aria-label="Side" role="combobox" aria-expanded="false">
    <div id="component"><i role="option">Apple</i> <i role="option">Pear</i></div>
    <div role="listbox" aria-label="Days" aria-multiselectable="true" tabindex="0">
      <div role="option" aria-selected="true">Monday</div><div role="option" aria-selected="false">Friday</div></div>\`;
  const component = root.querySelector('#component').attachShadow({ mode: 'open' });
  component.innerHTML = '<button aria-label="Fruit" role="combobox" aria-expanded="false" aria-controls="list">Choose</button>' +
    '<div id="list" role="listbox"><slot></slot></div>';
  const fruit = component.firstChild;
  component.lastChild.onclick = ({ target }) => { fruit.textContent = target.textContent; };
  fruit.onkeydown = ({ key }) => { if (key === 'Escape') fruit.ariaExpanded = false; };
  // Its list is always there, and opens a little after a click.
  fruit.onclick = () => setTimeout(() => setTimeout(() => { fruit.ariaExpanded = true; }));
  const named = (name) => root.querySelector('[aria-label="' + name + '"]');
  named('Country').onchange = () => setTimeout(() => { named('City').innerHTML = '<option>Paris</option><option>Lyon</option>'; }, 200);
  named('Stubborn').onchange = ({ target }) => { target.value = 'Yes'; };
  const size = named('Size');
  const close = () => { document.querySelector('#sizes')?.remove(); size.setAttribute('aria-expanded', 'false'); };
  size.onclick = () => {
    if (size.getAttribute('aria-expanded') === 'true') return close();
    size.setAttribute('aria-expanded', 'true');
    setTimeout(() => {
      document.body.insertAdjacentHTML('beforeend', '<ul id="sizes" role="listbox"><li role="option" data-value="s">Small</li>' +
        '<li role="option" aria-disabled="true">Huge</li><li role="option" data-value="l">Large</li></ul>');
      sizes.onclick = ({ target }) => { size.textContent = target.textContent; close(); };
      sizes.onkeydown = ({ key }) => { if (key === 'Escape') close(); };
      sizes.tabIndex = -1;
      sizes.focus();
    }, 100);
  };
  size.parentElement.onkeydown = ({ key }) => { if (key === 'Escape') size.parentElement.remove(); };
  const offer = (field) => {
    if (field.ariaExpanded === 'true') return;
    field.ariaExpanded = true;
    document.body.insertAdjacentHTML('beforeend', '<ul id="offer" role="listbox"><li role="option">Mild</li><li role="option">Hot</li></ul>');
    document.querySelector('#offer').onpointerup = ({ target, currentTarget }) => {
      field.value = target.textContent;
      field.ariaExpanded = false;
      currentTarget.remove();
    };
  };
  // It opens at the press, and the release of that chooses nothing.
  named('Taste').onpointerdown = async ({ target }) => {
    await offer(target);
    addEventListener('pointerup', (event) => event.stopPropagation(), { capture: true, once: true });
  };
  named('Side').onkeydown = ({ key, target }) => { if (key === 'ArrowDown') offer(target); };
  named('Days').onclick = ({ target }) => {
    target.setAttribute('aria-selected', String(target.getAttribute('aria-selected') !== 'true'));
  };
</script>`;

/**
 * React and Vue each take the value of a select from their state and print that state in an
 * output, so a choice that reached the framework can be told from one that only changed the
 * element. Fixed is bound to Red with a handler that does nothing, so React puts Red back.
 */
const FRAMEWORKS = `<title>Frameworks</title><div id="react"></div><div id="vue"></div>
  <script src="/react.js"></script><script src="/vue.js"></script><script>
  const { createElement: h, useState } = React;
  const options = ['Red', 'Blue'].map((name) => h('option', { key: name }, name));
  const App = () => {
    const [colour, setColour] = useState('Red');
    return h("div", null,
      h('select', { 'aria-label': 'React', value: colour, onChange: ({ target }) => setColour(target.value) }, options),
      h('select', { 'aria-label': 'Fixed', value: 'Red', onChange() {} }, options), h('output', null, colour));
  };
  ReactDOM.createRoot(react).render(h(App));
  Vue.createApp({
    data: () => ({ colour: 'Red' }),
    template: '<select aria-label="Vue" v-model="colour"><option>Red</option><option>Blue</option></select><output>{{ colour }}</output>',
  }).mount('#vue');
</script>`;

let agent: Agent;
let site: Site;
before(async () => {
  site = await startSite({
    ...frameworkPages,
    '/frameworks': FRAMEWORKS,
    '/lists': LISTS,
    '/around': `<iframe id="other" width="900" height="600"></iframe><script>
      other.src = 'http://b.localhost:' + location.port + '/lists'</script>`,
    '/goes': `<select aria-label="Language" onchange="location = '/' + value"><option>en</option><option>de</option></select>`,
  });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
});

async function open(session: string, path: string) {
  const { run, ask } = agent;
  await run('newTab', session, { url: site.url(path) });
  await run('settle', session);
  /** The number of the element with that label, from a fresh look. */
  const find = async (label: string) => {
    // Observing again for each label keeps the number current after earlier choices have added
    // lists to the page or removed them.
    const { elements } = await run('observe', session);
    const found = elements.find(
      ({ attributes }: { attributes: Record<string, string> }) => attributes['aria-label'] === label,
    );
    assert.ok(found, `${label} is not among ${JSON.stringify(elements)}`);
    return found.index as number;
  };
  // Gives the body of the answer, where a choice stands under result and a refusal under error,
  // errorCode and errorDetails, so one helper serves both outcomes.
  const choose = async (label: string, text: string) =>
    (await ask('select', session, { index: await find(label), text })).body;
  return { find, choose };
}

// One page serves all three places: a query of any kind makes its script attach a closed shadow
// root, and /around holds it in a frame. Size, Taste and Side append their lists to the body, so
// in the shadow case these lists lie outside the tree of their field.
for (const [place, path] of [
  ['in the page', '/lists'],
  ['in a closed shadow tree', '/lists?shadow'],
  ['in a frame of another site', '/around'],
] as const) {
  test(`options are listed and chosen ${place}`, async () => {
    const { run } = agent;
    const { find, choose } = await open(place.replaceAll(' ', '-'), path);
    const session = place.replaceAll(' ', '-');
    // A star marks a disabled option, so order, text and state are compared at once: Narnia
    // becomes Narnia*.
    const texts = async (label: string) => {
      const { type, source, options } = await run('dropdownOptions', session, { index: await find(label) });
      return [
        type,
        source,
        options.map(({ text, disabled }: { text: string; disabled: boolean }) => text + (disabled ? '*' : '')),
      ];
    };
    // Atlantis has no disabled attribute of its own; the one on its optgroup counts for it.
    assert.deepEqual(await texts('Country'), ['select', 'options', ['-', 'France', 'Atlantis*', 'Narnia*']]);
    // The list of Size exists only from 100 ms after a click. It takes the focus and closes on
    // Escape, but an Escape pressed inside the dialog removes the dialog with Size and Town in it,
    // and the later choices there would fail.
    assert.deepEqual(await texts('Size'), ['aria-combobox', 'open-list', ['Small', 'Huge*', 'Large']]);

    // The options of Fruit are children of the component and appear in its list through a slot, so
    // the list that aria-controls names has no option among its own descendants.
    assert.deepEqual(await texts('Fruit'), ['aria-combobox', 'aria-controlled', ['Apple', 'Pear']]);
    // Region names a listbox without size that holds only "n". The real choices are paragraphs
    // beside it, and South is disabled by its class alone.
    assert.deepEqual(await texts('Region'), ['aria-combobox', 'aria-controlled', ['North', 'South*']]);

    const country = await find('Country');
    const { result } = await choose('Country', 'France');
    assert.deepEqual([result.selected, result.value, result.text], [country, 'fr', 'France']);
    // The change handler of Country fills City after 200 ms, so Lyon may still be absent when it
    // is asked for.
    assert.equal((await choose('City', 'Lyon')).result.text, 'Lyon');
    assert.equal((await choose('Toppings', 'Corn')).result.text, 'Corn');

    const missing = await choose('Country', 'Spain');
    assert.equal(missing.errorCode, 'DROPDOWN_OPTION_NOT_FOUND');
    assert.deepEqual(missing.errorDetails.options, ['-', 'France', 'Atlantis', 'Narnia']);
    for (const text of ['Narnia', 'Atlantis']) {
      const { errorCode, errorDetails } = await choose('Country', text);
      assert.deepEqual([errorCode, errorDetails.text], ['DROPDOWN_OPTION_DISABLED', text]);
    }
    // Its change handler sets the value back to Yes, so the choice has to be reported as undone.
    assert.match((await choose('Stubborn', 'No')).error, /selection reverted by page framework/);

    assert.equal((await choose('Town', 'Bonn')).result.text, 'Bonn');
    const size = (await choose('Size', 'Large')).result;
    assert.deepEqual([size.value, size.text, size.type], ['l', 'Large', 'custom-dropdown']);
    // The list has to be opened to find Huge, and closed again after the refusal: the check of
    // Size below expects Large and a closed list.
    assert.equal((await choose('Size', 'Huge')).errorCode, 'DROPDOWN_OPTION_DISABLED');
    assert.equal((await choose('Colour', 'blue')).result.value, 'b');
    // The paragraph writes its text into the node just before its parent, so the markup must keep
    // the input and that div without a space between them.
    assert.equal((await choose('Region', 'North')).result.text, 'North');
    assert.equal((await choose('Fruit', 'Pear')).result.text, 'Pear');
    // Taste needs a second press for the option itself, and Side opens only at ArrowDown. Both
    // lists have the id offer; a choice removes the first, so the second handler finds its own.
    // The optional chaining lets a refusal fail with the label as message and not with a
    // TypeError.
    for (const label of ['Taste', 'Side']) assert.equal((await choose(label, 'Hot')).result?.text, 'Hot', label);
    assert.equal((await choose('Days', 'Friday')).result.text, 'Friday');
    // A click toggles a day and Monday is selected from the start, so a click would take it away.
    // The choice has to leave it alone, which the count of 2 at the end checks.
    assert.equal((await choose('Days', 'Monday')).result.text, 'Monday');

    const call = async (label: string, expression: string) =>
      (await run('element', session, { index: await find(label), operation: 'evaluate', expression })).value;
    const chosen = '() => [...this.selectedOptions].map((option) => option.text).join()';
    assert.equal(await call('Country', chosen), 'France');
    assert.equal(await call('City', chosen), 'Lyon');
    // Ham was selected at the start; a choice in a multiple select adds to what is there.
    assert.equal(await call('Toppings', chosen), 'Ham,Corn');
    assert.equal(await call('Region', '() => this.value'), 'North');
    // Choosing Pear does not close this list in the page. Once a click has opened it, only Escape
    // at the button sets ariaExpanded back to false.
    assert.equal(await call('Fruit', '() => this.textContent + this.ariaExpanded'), 'Pearfalse');
    for (const label of ['Taste', 'Side']) {
      assert.equal(await call(label, '() => this.value + this.ariaExpanded'), 'Hotfalse', label);
    }
    assert.equal(await call('Size', '() => this.textContent + this.ariaExpanded'), 'Largefalse');
    // No script of the page reacts to a choice in Colour, so the new label and the moved classes
    // come from the command. Had the classes stayed on Red, the string would end in Red. The s
    // flag lets the dot cross the line breaks of the markup.
    assert.match(
      await call('Colour', '() => this.textContent + this.querySelector(".selected.active").textContent'),
      /^Blue.*Blue$/s,
    );
    assert.equal(await call('Days', '() => this.querySelectorAll("[aria-selected=true]").length'), 2);
  });
}

test('a list that only the page lists is used too, and one that leads to another page', async () => {
  const { run } = agent;
  const { choose } = await open('goes', '/lists');
  // The number comes from the selector list here and not from find, which would observe the page
  // first.
  const [country] = (await listBySelectors(agent, 'goes')).filter(
    ({ attributes }) => attributes['aria-label'] === 'Country',
  );
  const result = await run('select', 'goes', { index: country!.index, text: 'France' });
  assert.deepEqual([result.selected, result.backendNodeId, result.text], [country!.index, undefined, 'France']);
  await run('navigate', 'goes', { url: site.url('/goes') });
  // The change handler leaves for /de as soon as the value changes, and the answer must still
  // arrive.
  assert.equal((await choose('Language', 'de')).result.text, 'de');
  await run('settle', 'goes');
  assert.equal((await run('evaluate', 'goes', { expression: '() => location.pathname' })).value, '/de');
});

test('a list that a framework controls takes a choice, or says that its page has put it back', async () => {
  const { choose } = await open('frameworks', '/frameworks');
  for (const name of ['React', 'Vue']) assert.equal((await choose(name, 'Blue')).result?.text, 'Blue');
  assert.match((await choose('Fixed', 'Blue')).error, /selection reverted by page framework/);
  const expression = '() => Array.from(document.querySelectorAll("output"), (each) => each.textContent).join()';
  // The outputs print the state of React and of Vue, so this shows that both frameworks took the
  // choice.
  assert.equal((await agent.run('evaluate', 'frameworks', { expression })).value, 'Blue,Blue');
});
