/*
 * Builds the HTML pages, keyed by path, on which typing into fields can be tried. One set of
 * fields and one script of field behaviour are shared by the plain page and the closed shadow
 * tree, and two further pages show the plain one in a frame under different host names. The React,
 * Vue and Lit pages have fields of their own and print their state as JSON, so a reader can tell
 * what the framework took in from what the input shows. The remaining pages each hold one special
 * case, or many plain fields.
 */
import { frameworkPages, LIT_IMPORTS } from '../frameworks.js';

/** Every kind of field that has a text. Each reports what happened to it in `window.heard`. */
const FIELDS = `
  <form onsubmit="event.preventDefault()">
  <input id="text" value="old text">
  <input id="number" type="number" step="any">
  <input id="date" type="date">
  <input id="password" type="password" value="old">
  <input id="phone" type="tel" placeholder="phone">
  <input id="amount" placeholder="amount">
  <input id="part" maxlength="2">
  <input id="short" maxlength="5" value="old">
  <input id="city" list="cities"><datalist id="cities"><option>Berlin<option>Bern</datalist>
  <input id="search" role="combobox" aria-autocomplete="list" aria-controls="found" aria-expanded="false">
  <div role="gridcell"><input id="cell" value="old"></div>
  <input id="locked" readonly value="42">
  <input id="saved" type="number" value="1">
  <textarea id="area">old
lines</textarea>
  <div id="editor" contenteditable="true" role="textbox" style="min-height: 2em"><p>old <b>words</b></p></div>
  <div id="found"></div>
  </form>`;

/**
 * Needs a byId function in the page around it. Backslashes are doubled so that the page receives
 * \D and \d. The phone pattern adds its dash only when a fourth digit follows: 123 stays as it is,
 * 1234 becomes 123-4. The amount handler lets deletions pass, as their data is null, and sends its
 * own input event because a value set by script raises none. After two characters in part, further
 * keys land in short. Any saved value but 7 disables the field. Search and cell are cleared only
 * if they still match :focus when focusout arrives.
 */
const BEHAVIOUR = `
  // Digits in groups, written anew at each change.
  byId('phone').addEventListener('input', ({ target }) => {
    target.value = target.value.replace(/\\D/g, '').slice(0, 6).replace(/^(...)(?=.)/, '$1-');
  });
  // Takes the characters itself, before the browser does.
  byId('amount').addEventListener('beforeinput', (event) => {
    const { target, data } = event;
    if (data === null) return;
    event.preventDefault();
    target.value += data.replace(/[^\\d.]/g, '');
    target.dispatchEvent(new Event('input', { bubbles: true }));
  });
  // Full, it hands the keyboard on.
  byId('part').addEventListener('input', ({ target }) => target.value.length === 2 && byId('short').focus());
  // It is written into the table then.
  byId('cell').addEventListener('change', ({ target }) => { target.readOnly = true; });
  // It is saved then, and locked until the server has answered.
  byId('saved').addEventListener('change', ({ target }) => { target.disabled = target.value !== '7'; });
  // When they are left without a choice or the Enter key, they take the text back.
  for (const id of ['search', 'cell']) {
    byId(id).addEventListener('focusout', ({ target }) => target.matches(':focus') && (target.value = ''));
  }
  byId('search').addEventListener('input', ({ target }) => {
    setTimeout(() => { byId('found').textContent = 'Found ' + target.value; }, 50);
  });`;

/**
 * The charset is declared so that characters beyond ASCII are read as UTF-8. The body is inserted
 * as it stands, scripts included.
 */
const page = (body: string) => `<!doctype html><meta charset="utf-8"><title>Fields</title><body>${body}</body>`;

/**
 * In /shadow, byId must be a function declaration: it is called for the host before root has a
 * value, and that works only because the host is found in the document and root is not touched.
 * JSON.stringify turns the fields into a script string that keeps the line break of the textarea.
 * In the framework pages code is put in capitals at each input, so ab becomes AB, and React's
 * fixed field returns to "always". The escaped ${ in /lit is left for the page to fill in. In
 * /odd, clicks counts presses of the button that can cover a field.
 */
export const formPages = {
  ...frameworkPages,
  '/fields': page(`${FIELDS}<script>const byId = (id) => document.getElementById(id);${BEHAVIOUR}</script>`),
  '/framed': page(`<h1>Around</h1><iframe style="width: 600px; height: 380px"></iframe><script>
    document.querySelector('iframe').src = 'http://b.localhost:' + location.port + '/fields';
  </script>`),
  '/part': page(`<iframe></iframe><script>
    document.querySelector('iframe').src = 'http://part.a.localhost:' + location.port + '/fields';
  </script>`),
  '/shadow': page(`<div id="host"></div><script>
    const root = byId('host').attachShadow({ mode: 'closed' });
    function byId(id) { return (document.getElementById(id) ?? root.getElementById(id)); }
    root.innerHTML = ${JSON.stringify(FIELDS)};
    ${BEHAVIOUR}
  </script>`),
  '/react': page(`<div id="root"></div><script src="/react.js"></script><script>
    const { createElement: h, useState } = React;
    const App = () => {
      const [name, setName] = useState('old');
      const [code, setCode] = useState('');
      return h('div', null,
        h('input', { id: 'name', value: name, onChange: (event) => setName(event.target.value) }),
        h('input', { id: 'code', value: code, onChange: (event) => setCode(event.target.value.toUpperCase()) }),
        h('input', { id: 'fixed', value: 'always', onChange: () => {} }),
        h('output', { id: 'state' }, JSON.stringify({ name, code })));
    };
    ReactDOM.createRoot(document.getElementById('root')).render(h(App));
  </script>`),
  '/vue': page(`<div id="root"><input id="name" v-model="name"><input id="code" :value="code" @input="setCode">
    <output id="state">{{ JSON.stringify({ name, code }) }}</output></div>
  <script src="/vue.js"></script><script>
    Vue.createApp({
      data: () => ({ name: 'old', code: '' }),
      methods: { setCode(event) { this.code = event.target.value.toUpperCase(); } },
    }).mount('#root');
  </script>`),
  '/lit': page(`${LIT_IMPORTS}<my-form></my-form><script type="module">
    import { LitElement, html } from 'lit';
    import { live } from 'lit/directives/live.js';
    customElements.define('my-form', class extends LitElement {
      static properties = { name: {}, code: {} };
      constructor() { super(); this.name = 'old'; this.code = ''; }
      render() {
        return html\`<input id="name" .value=\${live(this.name)} @input=\${(event) => { this.name = event.target.value; }}>
          <input id="code" .value=\${live(this.code)}
            @input=\${(event) => { this.code = event.target.value.toUpperCase(); }}>
          <output id="state">\${JSON.stringify({ name: this.name, code: this.code })}</output>\`;
      }
    });
  </script>`),
  '/odd': page(`<script>clicks = 0; const byId = (id) => document.getElementById(id);</script>
    <div id="wrapper" role="textbox" onmousedown="event.preventDefault(); byId('inner').focus()" style="width: 200px">
      Write here <input id="inner" style="width: 50px" tabindex="-1"></div>
    <div id="plain" role="textbox" onclick="">Nothing here takes the keyboard</div>
    <div style="position: relative"><div id="covered" role="textbox" onclick="">Nor here</div>
      <button id="cover" hidden style="position: absolute; inset: 0" onclick="clicks += 1">Buy</button></div>`),
  '/filter': page(`<input id="query" oninput="history.replaceState(null, '', '?q=' + encodeURIComponent(value))">`),
  '/form': page(
    `<h1>Thirty fields</h1><form>${Array.from(
      { length: 30 },
      (_, at) => `<label>Field ${at + 1} <input id="field-${at + 1}" value="old"></label>`,
    ).join('')}</form>`,
  ),
};
