/*
 * Serves React, Vue and Lit from the installed packages to the pages of a test site, so that those
 * pages need no network. React's Node modules are joined into one script that sets globals, Vue's
 * file is sent as it is, and the files of Lit are served singly under paths that an import map
 * points to.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { startSite } from '../harness/site.js';

type Pages = NonNullable<Parameters<typeof startSite>[0]>;

/**
 * Counted from the folder of the running module, so moving that module changes the number of steps
 * up.
 */
const packages = join(dirname(fileURLToPath(import.meta.url)), '..', '..', '..', 'node_modules');
const read = (path: string) => readFileSync(join(packages, path), 'utf8');
/**
 * Takes a function and not the text, so a file is read when its script is requested. A missing
 * React or Vue fails that request and not the import of this module.
 */
const script =
  (text: () => string): Pages[string] =>
  (_request, response) =>
    response.writeHead(200, { 'Content-Type': 'text/javascript; charset=utf-8' }).end(text());

/** React only comes in modules of Node. */
function reactScript(): string {
  // The order matters: each definition runs at once, and its require finds only what was defined
  // before it.
  const modules = {
    react: 'react/cjs/react.production.js',
    scheduler: 'scheduler/cjs/scheduler.production.js',
    'react-dom': 'react-dom/cjs/react-dom.production.js',
    'react-dom/client': 'react-dom/cjs/react-dom-client.production.js',
  };
  // Each file runs in its own function, so their top-level names can not collide. The line break
  // before the closing brace keeps a comment at the end of a file from swallowing it.
  const definitions = Object.entries(modules).map(
    ([name, path]) => `{ const exports = modules['${name}'] = {}; ((module) => {${read(path)}\n})({ exports }); }`,
  );
  // The outer block keeps the module table and require out of the page's globals.
  return `{ const modules = {}; const require = (name) => modules[name];
    ${definitions.join('\n')}
    window.React = modules.react; window.ReactDOM = modules['react-dom/client']; }`;
}

function modulePages(): Pages {
  // Reading a folder does not descend into it, so subfolders are named too. This happens on
  // import, and a missing folder makes the import fail.
  const folders = ['lit', 'lit/directives', 'lit-html', 'lit-html/directives', 'lit-element', '@lit/reactive-element'];
  const files = folders.flatMap((folder) =>
    readdirSync(join(packages, folder))
      .filter((name) => name.endsWith('.js'))
      .map((name) => `${folder}/${name}`),
  );
  return Object.fromEntries(files.map((path) => [`/modules/${path}`, script(() => read(path))]));
}

/** For the head of a page whose modules import Lit. */
export const LIT_IMPORTS = `<script type="importmap">${JSON.stringify({
  imports: {
    lit: '/modules/lit/index.js',
    'lit/': '/modules/lit/',
    'lit-html': '/modules/lit-html/lit-html.js',
    'lit-html/': '/modules/lit-html/',
    'lit-element/': '/modules/lit-element/',
    '@lit/reactive-element': '/modules/@lit/reactive-element/reactive-element.js',
  },
})}</script>`;

/** The frameworks that people build forms with, from their packages: globals `React`, `ReactDOM` and `Vue`, modules of Lit. */
export const frameworkPages: Pages = {
  '/react.js': script(reactScript),
  '/vue.js': script(() => read('vue/dist/vue.global.prod.js')),
  ...modulePages(),
};
