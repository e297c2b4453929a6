import { after, beforeEach } from 'node:test';

/** Far more than any test takes, and what follows the last one. In milliseconds. */
const LIMIT = 240_000;

let limit: NodeJS.Timeout | undefined;

/** A test that never ends would have the runner wait for the whole file's limit, and name only the file. */
function watch(what: string): void {
  clearTimeout(limit);
  limit = setTimeout(() => {
    process.stderr.write(`Nothing came of this for ${LIMIT / 1000} s: ${what} (${process.getActiveResourcesInfo()})\n`);
    process.exit(1);
  }, LIMIT).unref();
}

beforeEach(({ name }) => watch(name));
after(() => watch('the end after the last test'));
