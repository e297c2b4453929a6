/*
 * Drives TitlePages with fake windows and a mocked clock. titlePages builds an engine whose
 * windows land in one list in the order they open, and collects titles in the order their promises
 * settle. The tests then play the page's part, by a title, a failure or a close, and let time
 * pass.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Engine } from '../../../src/engine/contract.js';
import { TitlePages } from '../../../src/shell/link-titles/page-title.js';

class FakeWindow extends EventEmitter {
  title = '';
  destroyed = false;
  /**
   * Stays a no-op until loadURL runs. The promise made there can reject but never resolves, so a
   * title has to come from the events.
   */
  fail: (error: unknown) => void = () => {};
  readonly webContents = Object.assign(new EventEmitter(), {
    isDestroyed: () => this.destroyed,
    getTitle: () => this.title,
    // A title can arrive in these tests only if this throw doesn't end the page's load.
    setAudioMuted: () => {
      throw new Error('not here');
    },
    setWindowOpenHandler: () => {},
  });

  loadURL(): Promise<void> {
    return new Promise((_, reject) => {
      this.fail = reject;
    });
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  destroy(): void {
    this.destroyed = true;
    this.emit('closed');
  }

  /**
   * Stores the title before the event, so a listener that calls getTitle sees the new one.
   */
  setTitle(title: string): void {
    this.title = title;
    this.webContents.emit('page-title-updated', {}, title);
  }
}

function titlePages(t: TestContext) {
  // Leaves setImmediate real, so nextTurn still lets promise callbacks run while the timeouts
  // stand still.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const windows: FakeWindow[] = [];
  const session = Object.assign(new EventEmitter(), {
    webRequest: { onBeforeRequest: () => {} },
    setPermissionRequestHandler: () => {},
    setPermissionCheckHandler: () => {},
  });
  // A plain function, since `new` needs one; the object it returns replaces `this`.
  const BrowserWindow = function open() {
    const window = new FakeWindow();
    windows.push(window);
    return window;
  };
  const engine = { app: { isReady: () => true }, session: { fromPartition: () => session }, BrowserWindow };
  const pages = new TitlePages(engine as unknown as Engine);
  const titles: string[] = [];
  const open = async (count: number) => {
    for (let page = 0; page < count; page += 1) {
      void pages.fetchHtmlTitleWithRenderer(`https://a.example/${page}`).then((title) => titles.push(title));
    }
    await nextTurn();
  };
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms);
    await nextTurn();
  };
  return { windows, titles, open, pass };
}

test('the title counts once it has rested, at the latest after 8 seconds', async (t) => {
  const { windows, titles, open, pass } = titlePages(t);
  await open(2);
  windows[0]?.setTitle('Loading');
  await pass(600);
  windows[0]?.setTitle(' The \n page ');
  await pass(699);
  assert.deepEqual(titles, []);
  await pass(1);
  assert.deepEqual(titles, ['The page']);
  // Window 1 gets a title every 500 ms from 1500 to 7500, less than the 700 ms of rest. The last
  // would have rested at 8200, so the limit at 8000 takes it.
  for (let time = 1300; time < 8000; time += 100) {
    if (time % 500 === 0) windows[1]?.setTitle(`at ${time}`);
    await pass(100);
  }
  assert.deepEqual(titles, ['The page', 'at 7500']);
  assert.ok(windows.every(({ destroyed }) => destroyed));
});

test('two pages at a time, and one that fails makes room at once', async (t) => {
  const { windows, titles, open, pass } = titlePages(t);
  await open(5);
  assert.equal(windows.length, 2);
  windows[0]?.fail({ errno: -105 });
  windows[1]?.webContents.emit('render-process-gone', {}, { reason: 'crashed' });
  await nextTurn();
  assert.equal(windows.length, 4);
  windows[2]?.webContents.emit('did-fail-load', {}, -105, '', '', true);
  await nextTurn();
  assert.equal(windows.length, 5);
  windows[3]?.destroy();
  // Unlike -105 above, errno -3 doesn't settle the page: four titles are in, and this window can
  // still deliver the fifth.
  windows[4]?.fail({ errno: -3 });
  await nextTurn();
  assert.deepEqual(titles, ['', '', '', '']);
  windows[4]?.setTitle('Where the page went by itself');
  await pass(700);
  assert.equal(titles[4], 'Where the page went by itself');
});
