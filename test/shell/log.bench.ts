/*
 * Measures DesktopLog against a plain synchronous append of the same chunks. Each burst reports
 * how many times longer the log takes and how long it holds up the event loop at worst.
 */
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DesktopLog } from '../../src/shell/desktop-log.js';
import { longestStall } from './stall.js';

const MB = 1_048_576;
/**
 * LINE has 86 characters and repeat drops the fraction, so a chunk is 762 lines, or 65,532 bytes.
 */
const READ_BYTES = 65_536;
const LINE = '2027-01-01 12:00:00 INFO GET http://127.0.0.1:9120/api/sessions?limit=20 200 in 14 ms\n';

/** Each is handed over in one turn of the event loop, which is more than any pipe does. */
const BURSTS: [name: string, chunks: string[]][] = [
  ['10 MB in pipe reads', Array<string>(160).fill(LINE.repeat(READ_BYTES / LINE.length))],
  ['10 MB line by line', Array<string>(Math.floor((10 * MB) / LINE.length)).fill(LINE)],
  ['1 MB line without a blank', ['a-'.repeat(MB / 2)]],
  ['1 MB line of addresses cut short', ['a@'.repeat(MB / 2)]],
];

export async function run(report: (line: string) => void): Promise<void> {
  const root = mkdtempSync(join(tmpdir(), 'quor-log-bench-'));
  try {
    for (const [index, [name, chunks]] of BURSTS.entries()) {
      const bare = performance.now();
      for (const chunk of chunks) appendFileSync(join(root, 'bare.log'), chunk);
      const bareTime = performance.now() - bare;

      // A folder for each burst keeps one log from growing into the next.
      const log = new DesktopLog(join(root, `${index}`, 'desktop.log'));
      const started = performance.now();
      // longestStall takes its first reading before it calls this, so the hand-over counts as a
      // turn. Awaiting the flush puts the writing into the time as well.
      const stall = await longestStall(async () => {
        for (const chunk of chunks) log.rememberLog(chunk);
        await log.flushDesktopLogBufferAsync();
      });
      const time = performance.now() - started;
      report(
        `log, ${name}: ${(time / bareTime).toFixed(1)} times a bare append (${time.toFixed(0)} ms), ` +
          `longest stall ${stall.toFixed(1)} ms`,
      );
    }
  } finally {
    rmSync(root, { recursive: true });
  }
}
