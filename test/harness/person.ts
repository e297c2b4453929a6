import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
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

/** Where the window's page begins on the screen. */
export async function originOf(window: BrowserWindow): Promise<[left: number, top: number]> {
  // The title bar lies above, and a border all around.
  const origin = `const border = (outerWidth - innerWidth) / 2;
    [screenX + border, screenY + outerHeight - innerHeight - border]`;
  return (await window.webContents.executeJavaScript(origin)) as [number, number];
}

/** With a real keyboard and mouse, as far as the window can tell. */
export async function sitDownAt(window: BrowserWindow): Promise<Person> {
  const tool: ChildProcess = spawn('xdotool', ['-'], { stdio: ['pipe', 'pipe', 'inherit'] });
  const answers = createInterface({ input: tool.stdout! });
  const [left, top] = await originOf(window);
  const act = async (...words: (string | number)[]) => {
    const done = once(answers, 'line');
    // Answers once all before it is done. It looks at no window: one that closes meanwhile would end the tool.
    tool.stdin!.write(`${words.join(' ')} getdisplaygeometry\n`);
    await done;
  };
  let place = { x: 0, y: 0 };
  return {
    async move(x, y) {
      // As a hand does it: slower and slower. The tool itself keeps the pace, however busy this process is.
      const steps = Array.from({ length: 14 }, (_, index) => {
        const part = 1 - (1 - (index + 1) / 14) ** 3;
        const [across, down] = [place.x + (x - place.x) * part, place.y + (y - place.y) * part];
        return ['mousemove', Math.round(left + across), Math.round(top + down), 'sleep', 0.01];
      });
      await act(...steps.flat());
      place = { x, y };
    },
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
