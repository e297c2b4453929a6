import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { BrowserWindow, EngineTest } from '../../src/engine/contract.js';

/** Somebody at the keyboard and the mouse. Places are those in the window's page. */
export interface Person {
  move(x: number, y: number): Promise<void>;
  /** The left mouse button. */
  button(down: boolean): Promise<void>;
  /** A character, or a name such as "Escape" or "Control+a". */
  key(name: string): Promise<void>;
  leave(): Promise<void>;
}

const NAMES: Record<string, string> = { Enter: 'Return', ' ': 'space', Control: 'ctrl', ArrowDown: 'Down' };

/** With a real keyboard and mouse, as far as the window can tell. */
export async function sitDownAt(window: BrowserWindow): Promise<Person> {
  const tool: ChildProcess = spawn('xdotool', ['-'], { stdio: ['pipe', 'ignore', 'inherit'] });
  const left = (await window.webContents.executeJavaScript('screenX + (outerWidth - innerWidth) / 2')) as number;
  const top = (await window.webContents.executeJavaScript('screenY + outerHeight - innerHeight')) as number;
  const act = (...words: (string | number)[]) =>
    new Promise<void>((resolve) => tool.stdin!.write(`${words.join(' ')}\n`, () => resolve()));
  return {
    move: (x, y) => act('mousemove', Math.round(left + x), Math.round(top + y)),
    button: (down) => act(down ? 'mousedown' : 'mouseup', 1),
    key: (name) => act('key', '--delay', 0, name.length === 1 ? (NAMES[name] ?? name) : named(name)),
    async leave() {
      tool.stdin!.end();
      await once(tool, 'exit');
    },
  };
}

function named(keys: string): string {
  return keys
    .split('+')
    .map((key) => NAMES[key] ?? key)
    .join('+');
}

/** Without a screen, by the engine's own means. */
export function actIn(window: BrowserWindow, test: EngineTest): Person {
  let place = { x: 0, y: 0 };
  let isDown = false;
  return {
    move(x, y) {
      place = { x, y };
      return test.point(window, 'mouseMoved', x, y, isDown);
    },
    button(down) {
      isDown = down;
      return test.point(window, down ? 'mousePressed' : 'mouseReleased', place.x, place.y, true);
    },
    key: (name) => test.press(window, name),
    leave: async () => {},
  };
}
