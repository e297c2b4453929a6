import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

/** What each `*.bench.ts` exports. It prints through `report`, one line for each figure. */
export interface Bench {
  run(report: (line: string) => void): Promise<void> | void;
}

const bench = (await import(pathToFileURL(resolve(process.argv[2]!)).href)) as Bench;
await bench.run((line) => console.log(line));
