import { spawn } from 'node:child_process';
import { errorText } from '../../base/text.js';
import type { DesktopShell } from '../../engine/contract.js';
import { resolveRequestedPathForIpc } from '../files/path-guard.js';

const WEB_SCHEMES = ['http:', 'https:', 'mailto:'];

export interface ExternalUrlOptions {
  shell: DesktopShell;
  isWsl: boolean;
  log(text: string): void;
  /** Starts a program that outlives the shell; `failed` hears when it can't be started. */
  startProgram?: (file: string, args: string[], failed: (error: unknown) => void) => void;
}

/**
 * The one road to the outside. True means that the address was handed on; what becomes of it then is only logged.
 */
export function openExternalUrl(requested: unknown, options: ExternalUrlOptions): boolean {
  const text = typeof requested === 'string' ? requested.trim() : '';
  if (!URL.canParse(text)) return false;
  const url = new URL(text);
  if (url.protocol === 'file:') return openLocalFile(url.href, options);
  if (!WEB_SCHEMES.includes(url.protocol)) return false;
  if (options.isWsl) openOnWindowsHost(url.href, options);
  else openWith('openExternal', url.href, options);
  return true;
}

function openWith(name: 'openExternal' | 'xdg-open', url: string, { shell, log }: ExternalUrlOptions): void {
  shell.openExternal(url).catch((error) => log(`[link] ${name} failed: ${errorText(error)}`));
}

function openOnWindowsHost(url: string, options: ExternalUrlOptions): void {
  const { log, startProgram = startDetached } = options;
  log(`[link] opening via WSL→Windows: ${url}`);
  startProgram('cmd.exe', ['/c', 'start', '', literalForCmd(url)], (error) => {
    log(`[link] cmd.exe start failed: ${errorText(error)}; falling back to xdg-open`);
    openWith('xdg-open', url, options);
  });
}

/**
 * The interpreter takes the text as it stands, as long as nothing makes the host put quotes around it. Carets keep its
 * signs from acting; the one after a percent sign breaks the name of a variable, which carets alone would not stop.
 */
export function literalForCmd(url: string): string {
  return url.replace(/[\s"]/g, encodeURIComponent).replace(/[&|<>^()!%]|(?<=%)./g, '^$&');
}

function startDetached(file: string, args: string[], failed: (error: unknown) => void): void {
  try {
    const child = spawn(file, args, { detached: true, stdio: 'ignore', windowsHide: true });
    child.on('error', failed);
    child.unref();
  } catch (error) {
    failed(error);
  }
}

function openLocalFile(url: string, { shell, log }: ExternalUrlOptions): boolean {
  let path: string;
  try {
    path = resolveRequestedPathForIpc(url, 'Open file');
  } catch {
    // The caller only learns that the address is unusable.
    return false;
  }
  const revealInstead = (problem: string) => {
    log(`[file] openPath failed: ${problem}; revealing in folder instead`);
    try {
      shell.showItemInFolder(path);
    } catch (error) {
      log(`[file] showItemInFolder failed: ${errorText(error)}`);
    }
  };
  shell.openPath(path).then(
    (problem) => problem && revealInstead(problem),
    (error) => log(`[file] openPath rejected: ${errorText(error)}`),
  );
  return true;
}
