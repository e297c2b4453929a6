/*
 * Fakes a native view and its page for tests of the model, with the test deciding when a page goes
 * away.
 */
import type { NativeView, PageContents, PageLoadOptions } from '../../../src/workbench/model/index.js';

export class FakePage implements PageContents {
  url = '';
  title = '';
  readonly loads: [url: string, options?: PageLoadOptions][] = [];
  private destroyed = false;
  private readonly listeners = new Set<() => void>();

  constructor(private readonly onClose: (page: FakePage) => void) {}

  isDestroyed = () => this.destroyed;
  getURL = () => this.url;
  getTitle = () => this.title;
  /**
   * A load is only recorded; the address and title stay as they are until a test sets them.
   */
  loadURL = async (url: string, options?: PageLoadOptions) => void this.loads.push([url, options]);
  setBackgroundThrottling = () => undefined;
  setAudioMuted = () => undefined;
  /**
   * Closing merely tells the owner, who may call destroy at once, later or not at all.
   */
  close = () => this.onClose(this);
  once = (_event: 'destroyed', listener: () => void) => this.listeners.add(listener);
  removeListener = (_event: 'destroyed', listener: () => void) => this.listeners.delete(listener);

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    // The flag is set and the set emptied before the listeners run, so they see a destroyed page,
    // and each is called once even if it calls destroy again.
    const listeners = [...this.listeners];
    this.listeners.clear();
    for (const listener of listeners) listener();
  }
}

export class FakeView implements NativeView {
  visible = false;

  constructor(readonly page: FakePage) {}

  get webContents(): FakePage | undefined {
    return this.page.isDestroyed() ? undefined : this.page;
  }

  setVisible(on: boolean): void {
    this.visible = on;
  }
}
