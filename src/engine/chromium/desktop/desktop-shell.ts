import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { errorText } from '../../../base/text.js';
import type { DesktopShell } from '../../contract.js';
import type { RecordCall } from '../start/records.js';
import { runProgram } from './run-program.js';

/** Opens addresses and files with the programs that the user chose for them. */
export function createDesktopShell(): DesktopShell {
  return {
    // Parsing refuses texts that an opener could take for a path or an option.
    openExternal: async (url) => open(new URL(url).href),
    async openPath(path) {
      const absolute = resolve(path);
      try {
        await access(absolute);
        await open(absolute);
        return '';
      } catch (error) {
        return errorText(error);
      }
    },
    showItemInFolder(path) {
      // Nobody waits for the outcome, and there is no other way to show the file.
      reveal(resolve(path)).catch(() => {});
    },
  };
}

/** Notes the calls and opens nothing. */
export function createRecordedShell(record: RecordCall): DesktopShell {
  return {
    openExternal: async (url) => record('shell.openExternal', url),
    async openPath(path) {
      record('shell.openPath', path);
      return '';
    },
    showItemInFolder: (path) => record('shell.showItemInFolder', path),
  };
}

function open(target: string): Promise<void> {
  if (process.platform === 'darwin') return runProgram('open', [target]);
  // `start` is a command of the interpreter, which would read the address; this is what it calls.
  if (process.platform === 'win32') return runProgram('rundll32.exe', ['url.dll,FileProtocolHandler', target]);
  return runProgram('xdg-open', [target]);
}

async function reveal(path: string): Promise<void> {
  if (process.platform === 'darwin') return runProgram('open', ['-R', path]);
  if (process.platform === 'win32') {
    return runProgram('explorer.exe', [`/select,"${path}"`], { windowsVerbatimArguments: true });
  }
  // Commas part the items of the list.
  const item = pathToFileURL(path).href.replaceAll(',', '%2C');
  const manager = 'org.freedesktop.FileManager1';
  const call = ['--session', '--print-reply', `--dest=${manager}`, '/org/freedesktop/FileManager1'];
  try {
    await runProgram('dbus-send', [...call, `${manager}.ShowItems`, `array:string:${item}`, 'string:']);
  } catch {
    // Not every file manager can point at a file.
    await open(dirname(path));
  }
}
