import { errorText } from '../../base/text.js';
import type { ContentView, NativeView, PageContents } from './types.js';

export interface ViewLifecycleOptions {
  /** The host window's content view, or null while there is none. */
  getContentView?: () => ContentView | null;
  log?: (line: string) => void;
}

export interface AttachOptions {
  /** Moves a view that is already attached to the top. */
  raise?: boolean;
}

/** A window, or a content view kept from the time when its window could still be asked. */
export type ViewHost = ContentView | { readonly contentView: ContentView };

interface DestroyListener {
  page: PageContents;
  listener: () => void;
}

/**
 * The only place that attaches, shows, hides, detaches and closes native page views.
 *
 * Native calls can fail or finish late, so it keeps its own record of each view. No operation throws for a failing
 * native call: it answers false, and the next call, or the page's own `destroyed` event, completes what is left.
 */
export class BrowserViewLifecycle {
  private readonly getContentView: () => ContentView | null;
  private readonly log: (line: string) => void;
  private readonly attached = new Set<NativeView>();
  private readonly visible = new Set<NativeView>();
  /** Views whose disposal has started and is not final; the host counts them against its cap. */
  private readonly pending = new Set<NativeView>();
  private readonly attachedContentViews = new WeakMap<NativeView, ContentView>();
  /** Where a view was when its disposal started. */
  private readonly pendingContentViews = new WeakMap<NativeView, ContentView>();
  private readonly disposed = new WeakSet<NativeView>();
  private readonly destroyListeners = new WeakMap<NativeView, DestroyListener>();

  constructor(options: ViewLifecycleOptions = {}) {
    this.getContentView = options.getContentView ?? (() => null);
    this.log = options.log ?? (() => {});
  }

  isAttached(view: NativeView | null | undefined): boolean {
    if (!view || this.disposed.has(view)) return false;
    return this.attached.has(view) || this._appearsInNativeTree(view, this._resolveContentView());
  }

  isVisible(view: NativeView | null | undefined): boolean {
    return !!view && this.visible.has(view) && this.isAttached(view);
  }

  attach(view: NativeView | null | undefined, { raise = false }: AttachOptions = {}): boolean {
    if (!view || this.pending.has(view) || this.disposed.has(view) || isPageGone(view)) return false;
    const contentView = this._resolveContentView();
    if (!contentView) return false;
    try {
      if (raise || !this.attached.has(view)) {
        contentView.addChildView(view);
        this.attachedContentViews.set(view, contentView);
      } else if (!this.attachedContentViews.has(view)) {
        this.attachedContentViews.set(view, contentView);
      }
      this.attached.add(view);
      return true;
    } catch (error) {
      this.log(`browser view attach failed: ${errorText(error)}`);
      this._forgetAttachment(view);
      return false;
    }
  }

  /** Attaches the view and makes it visible. */
  show(view: NativeView | null | undefined, options?: AttachOptions): boolean {
    return this._attachWithVisibility(view, true, options);
  }

  /** Attaches the view and keeps it invisible. */
  prepare(view: NativeView | null | undefined, options?: AttachOptions): boolean {
    return this._attachWithVisibility(view, false, options);
  }

  /** True when the view is out of the native tree afterwards. After a failure it is hidden but still tracked. */
  detach(view: NativeView | null | undefined): boolean {
    if (!view) return false;
    this.visible.delete(view);
    try {
      view.setVisible(false);
    } catch (error) {
      this.log(`browser view hide failed: ${errorText(error)}`);
    }
    const contentView = this.attachedContentViews.get(view) ?? this._resolveContentView();
    if (!this.attached.has(view) && !this._appearsInNativeTree(view, contentView)) {
      this._forgetAttachment(view);
      return true;
    }
    const problem = this._removeFrom(contentView, view);
    if (problem === null) {
      this._forgetAttachment(view);
      return true;
    }
    this.attached.add(view);
    this.log(`browser view detach failed: ${problem}`);
    return false;
  }

  /**
   * Hides and detaches the view and closes its page without asking the page. True when the disposal is final: the page
   * is destroyed and the view out of the native tree. Until then the view can't be attached again.
   */
  dispose(view: NativeView | null | undefined): boolean {
    if (!view) return false;
    if (this.disposed.has(view)) return true;
    if (!this.pending.has(view)) {
      this.pending.add(view);
      const contentView = this.attachedContentViews.get(view) ?? this._resolveContentView();
      if (contentView) this.pendingContentViews.set(view, contentView);
    }
    this.detach(view);
    const page = view.webContents;
    if (page && !page.isDestroyed()) {
      this._watchForDestroyed(view, page);
      this._attempt('throttle reset', () => page.setBackgroundThrottling(true));
      this._attempt('mute', () => page.setAudioMuted(true));
      this._attempt('close', () => page.close({ waitForBeforeUnload: false }));
    }
    return this._finalizeDispose(view);
  }

  pendingViews(): NativeView[] {
    return [...this.pending];
  }

  /**
   * The end of a window: disposes of its views and forgets them, even when a page is still closing or a removal
   * failed. Without a host, or with one that can't be asked any more, every tracked view goes.
   */
  releaseHost(host?: ViewHost | null): true {
    const contentView = host ? this._resolveContentView(host) : null;
    for (const view of new Set([...this.attached, ...this.pending])) {
      if (contentView && !this._belongsToContentView(view, contentView)) continue;
      this._attempt('host release', () => this.dispose(view));
      this._releaseTracking(view);
    }
    return true;
  }

  private _attachWithVisibility(
    view: NativeView | null | undefined,
    visible: boolean,
    options: AttachOptions | undefined,
  ): boolean {
    if (!view || !this.attach(view, options)) return false;
    try {
      view.setVisible(visible);
    } catch (error) {
      this.log(`browser view ${visible ? 'show' : 'prepare'} failed: ${errorText(error)}`);
      this.detach(view);
      return false;
    }
    if (visible) this.visible.add(view);
    else this.visible.delete(view);
    return true;
  }

  /** What went wrong, or null. A removal can fail without an exception, so the children are looked at afterwards. */
  private _removeFrom(contentView: ContentView | null, view: NativeView): string | null {
    if (!contentView) return 'native content view is unavailable';
    try {
      contentView.removeChildView(view);
      return contentView.children.includes(view) ? 'native view remains attached' : null;
    } catch (error) {
      return errorText(error);
    }
  }

  private _watchForDestroyed(view: NativeView, page: PageContents): void {
    if (this.destroyListeners.has(view)) return;
    const listener = () => {
      this.destroyListeners.delete(view);
      if (this.disposed.has(view)) return;
      if (this.attached.has(view) || this._appearsInNativeTree(view, this._knownContentView(view))) this.detach(view);
      this._finalizeDispose(view);
    };
    this.destroyListeners.set(view, { page, listener });
    try {
      page.once('destroyed', listener);
    } catch (error) {
      this.destroyListeners.delete(view);
      this.log(`browser view destroy listener failed: ${errorText(error)}`);
    }
  }

  private _finalizeDispose(view: NativeView): boolean {
    if (this.disposed.has(view)) return true;
    const contentView = this._knownContentView(view) ?? this._resolveContentView();
    if (!isPageGone(view) || this.attached.has(view) || this._appearsInNativeTree(view, contentView)) return false;
    this._releaseTracking(view);
    return true;
  }

  private _releaseTracking(view: NativeView): void {
    const watched = this.destroyListeners.get(view);
    if (watched) {
      this._attempt('destroy listener cleanup', () => watched.page.removeListener('destroyed', watched.listener));
      this.destroyListeners.delete(view);
    }
    this._forgetAttachment(view);
    this.visible.delete(view);
    this.pending.delete(view);
    this.pendingContentViews.delete(view);
    this.disposed.add(view);
  }

  private _forgetAttachment(view: NativeView): void {
    this.attached.delete(view);
    this.attachedContentViews.delete(view);
  }

  private _knownContentView(view: NativeView): ContentView | null {
    return this.attachedContentViews.get(view) ?? this.pendingContentViews.get(view) ?? null;
  }

  private _belongsToContentView(view: NativeView, contentView: ContentView): boolean {
    const attachedTo = this.attachedContentViews.get(view);
    const disposedFrom = this.pendingContentViews.get(view);
    return attachedTo === contentView || disposedFrom === contentView || (!attachedTo && !disposedFrom);
  }

  private _appearsInNativeTree(view: NativeView, contentView: ContentView | null): boolean {
    try {
      return contentView?.children.includes(view) ?? false;
    } catch (error) {
      this.log(`browser view native tree inspection failed: ${errorText(error)}`);
      return false;
    }
  }

  /** Without a host, the current window's content view. Reading it from a dead window may throw. */
  private _resolveContentView(host?: ViewHost): ContentView | null {
    try {
      if (!host) return this.getContentView();
      return 'contentView' in host ? host.contentView : host;
    } catch (error) {
      this.log(`browser view host lookup failed: ${errorText(error)}`);
      return null;
    }
  }

  /** One step of several that must all be tried. */
  private _attempt(step: string, run: () => void): void {
    try {
      run();
    } catch (error) {
      this.log(`browser view ${step} failed: ${errorText(error)}`);
    }
  }
}

function isPageGone(view: NativeView): boolean {
  return view.webContents?.isDestroyed() ?? true;
}
