import { spawn } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { directoryExists, makeFolder } from '../../base/files.js';
import { errorText } from '../../base/text.js';

const FONT_FOLDERS = ['/mnt/c/Windows/Fonts', '/mnt/c/windows/fonts'];

export interface WslFontOptions {
  isWsl: boolean;
  log(text: string): void;
  userHome?: string;
  folders?: string[];
}

/** Makes the Windows fonts visible to the UI, which would lack most scripts without them. Never fails. */
export function ensureWslWindowsFonts(options: WslFontOptions): void {
  const { isWsl, log, userHome = homedir(), folders = FONT_FOLDERS } = options;
  const folder = isWsl && folders.find(directoryExists);
  if (!folder) return;
  const file = join(userHome, '.config', 'fontconfig', 'conf.d', '99-quor-wsl-windows-fonts.conf');
  if (readText(file).includes(folder)) return;
  try {
    makeFolder(dirname(file));
    writeFileSync(
      file,
      `<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig>
  <dir>${folder}</dir>
</fontconfig>
`,
    );
    log(`[fonts] wired WSL Windows fonts for renderer: ${folder}`);
    const cache = spawn('fc-cache', ['-f', folder], { detached: true, stdio: 'ignore' });
    // Without the tool the fonts show up at the next start.
    cache.on('error', () => {});
    cache.unref();
  } catch (error) {
    log(`[fonts] WSL font setup skipped: ${errorText(error)}`);
  }
}

function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    // Not written yet.
    return '';
  }
}
