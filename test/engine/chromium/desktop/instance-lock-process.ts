import { InstanceLock } from '../../../../src/engine/chromium/desktop/instance-lock.js';

/**
 * The process of the tests: asks for the lock of the folder in its first argument when it is told to, reports what
 * happens, and ends at once when another process has the lock.
 */
const [folder, ...argv] = process.argv.slice(2);
const lock = new InstanceLock({ folder: folder!, argv, cwd: `/home/${argv[0]}` });
let isEnding = false;
process.on('message', (command) => {
  if (command === 'end') process.exit(0);
  if (command === 'be slow to end') {
    isEnding = true;
    process.send!('ending');
    return;
  }
  if (command === 'release') {
    lock.release();
    process.send!('released');
  } else if (lock.acquire(hear)) {
    process.send!('held');
  } else {
    process.exit(3);
  }
});

async function hear(others: string[], cwd: string): Promise<void> {
  process.send!({ others, cwd });
  if (isEnding) await new Promise(() => {});
}
process.send!('ready');
