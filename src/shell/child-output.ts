import type { Readable } from 'node:stream';

/** How long the beginning of a line waits for the rest, as long as the log holds a line back itself. */
const LINE_WAIT_MS = 120;
/** The log cuts a longer chunk. */
const LINE_MAX_CHARS = 262_144;

/**
 * Logs what a child process prints, in whole lines: a pipe read ends anywhere, and a credential or an address that is cut
 * in two is not recognised in either half.
 */
export function rememberOutput(output: Readable, rememberLog: (text: string) => void): void {
  let line = '';
  let timer: NodeJS.Timeout | undefined;
  const release = () => {
    clearTimeout(timer);
    const text = line;
    line = '';
    if (text) rememberLog(text);
  };
  // Characters whose bytes arrive in two reads stay whole too.
  output.setEncoding('utf8');
  output.on('data', (text: string) => {
    const end = text.lastIndexOf('\n') + 1;
    line += text.slice(0, end);
    if (end) release();
    line += text.slice(end);
    clearTimeout(timer);
    if (line.length >= LINE_MAX_CHARS) release();
    else if (line) timer = setTimeout(release, LINE_WAIT_MS);
  });
  output.once('close', release);
}
