import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

/** What each `*.bench.ts` exports. It prints through `report`, one line for each figure. */
export interface Bench {
  run(report: (line: string) => void): Promise<void> | void;
}

function benchFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return benchFiles(path);
    return entry.name.endsWith('.bench.js') ? [path] : [];
  });
}

const picked = process.argv.slice(2);
const here = dirname(fileURLToPath(import.meta.url));
for (const file of benchFiles(dirname(here)).sort()) {
  if (picked.length && !picked.some((part) => file.includes(part))) continue;
  const bench = (await import(pathToFileURL(file).href)) as Bench;
  await bench.run((line) => console.log(line));
}
