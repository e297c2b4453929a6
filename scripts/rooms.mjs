// Which room of src/ may import which, and that rooms are entered through their front door.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { root } from './setup.mjs';

const source = join(root, 'src');

/** Longest name first, so that an inner room is found before its folder. */
const MAY_IMPORT = {
  'workbench/model': [],
  'workbench/host': ['workbench/model', 'browser-runtime', 'engine', 'bridge'],
  'browser-runtime': ['engine'],
  bridge: ['engine'],
  shell: ['engine', 'bridge', 'support'],
  support: ['engine', 'bridge'],
  engine: [],
  base: [],
};
/** Other rooms see only these files; `src/main.ts` alone may also pick an engine. */
const DOORS = { engine: ['contract.ts'] };

function files(folder) {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return files(path);
    return /\.c?ts$/.test(entry.name) ? [path] : [];
  });
}

function roomOf(file) {
  const path = relative(source, file).split(sep).join('/');
  return Object.keys(MAY_IMPORT).find((room) => path.startsWith(`${room}/`)) ?? null;
}

export function checkRooms() {
  const problems = [];
  for (const file of files(source)) {
    const room = roomOf(file);
    if (!room) continue;
    const text = readFileSync(file, 'utf8');
    for (const [, specifier] of text.matchAll(/(?:\bfrom|\bimport)\s*\(?\s*'([^']+)'/g)) {
      const name = relative(root, file);
      if (!specifier.startsWith('.')) {
        if (room === 'workbench/model') problems.push(`${name}: the model imports nothing from outside (${specifier})`);
        if (room === 'base' && !specifier.startsWith('node:')) problems.push(`${name}: base imports Node only`);
        continue;
      }
      const target = resolve(dirname(file), specifier.replace(/\.(c?)js$/, '.$1ts'));
      const other = roomOf(target);
      if (other === room) continue;
      if (!other) {
        problems.push(`${name}: ${specifier} lies in no room`);
        continue;
      }
      const inner = relative(join(source, other), target).split(sep).join('/');
      if (other === 'base') continue; // Every room may use its files.
      if (!MAY_IMPORT[room].includes(other)) problems.push(`${name}: ${room} may not import ${other}`);
      else if (!(DOORS[other] ?? ['index.ts']).includes(inner))
        problems.push(`${name}: ${inner} is an inner file of ${other}`);
    }
  }
  return problems;
}
