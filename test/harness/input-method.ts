import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { missing, type VirtualDisplay } from './display.js';
import { until } from './until.js';

/** Why tests with an input method are to be skipped; false when there is one for Chinese. */
export function missingInputMethod(): string | false {
  const isThere = existsSync('/usr/share/ibus/component/libpinyin.xml');
  return missing('dbus-daemon', 'ibus-daemon') || (isThere ? false : 'ibus has no libpinyin');
}

/** Has the programs that this process starts from now on write Chinese: letters become words with the space bar. */
export async function startInputMethod(display: VirtualDisplay): Promise<{ stop(): Promise<void> }> {
  const home = mkdtempSync(join(tmpdir(), 'quor-ibus-'));
  const folders = { HOME: home, XDG_CONFIG_HOME: home, XDG_CACHE_HOME: home, XDG_RUNTIME_DIR: home };
  const ways = { DISPLAY: display.name, GTK_IM_MODULE: 'ibus', XMODIFIERS: '@im=ibus' };
  Object.assign(process.env, folders, ways);
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [address] = (await once(bus.stdout, 'data')) as [Buffer];
  process.env.DBUS_SESSION_BUS_ADDRESS = address.toString().trim();
  const ibus = spawn('ibus-daemon', ['--xim', '--panel', 'disable'], { stdio: 'ignore' });
  await until('the input method to be ready', () => {
    // It fails even when it succeeds.
    spawnSync('ibus', ['engine', 'libpinyin']);
    return spawnSync('ibus', ['engine']).stdout.toString().trim() === 'libpinyin';
  });
  return {
    async stop() {
      for (const child of [ibus, bus]) {
        const ended = once(child, 'exit');
        child.kill();
        await ended;
      }
      // What the bus has started itself, and keeps a folder mounted there, ends a little later.
      rmSync(home, { recursive: true, force: true, maxRetries: 12 });
    },
  };
}
