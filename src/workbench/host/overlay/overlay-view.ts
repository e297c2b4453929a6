import { fileURLToPath } from 'node:url';
import type { WebContentsView } from '../../../engine/contract.js';
import { boundsOf, roundCorners } from '../pane.js';
import type { BrowserWorkbench } from '../workbench.js';

export interface OverlayLook {
  /** The compiled script beside this module that reports what the user does on the view. */
  preload: 'scrim' | 'overview-tile';
  /** Of the page that fills the view, as CSS. */
  background: string;
}

/**
 * A native view of the shell's own that takes the pointer from the visited pages below it. It is no tab: it stands in no
 * registry and counts against no limit, so whoever builds one must dispose of it. Hidden at first.
 */
export function buildOverlayView(host: BrowserWorkbench, { preload, background }: OverlayLook): WebContentsView {
  const { WebContentsView: View } = host.options.engine;
  const view = new View({
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      preload: fileURLToPath(new URL(`./${preload}.preload.cjs`, import.meta.url)),
    },
  });
  host.overlayViews.add(view);
  view.setBackgroundColor('#00000000');
  roundCorners(view);
  view.setVisible(false);
  const html = `<!doctype html><body style="margin:0;height:100vh;background:${background}"></body>`;
  view.webContents?.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`).catch(() => {
    // The view went before its page had loaded.
  });
  return view;
}

/** Shows the view above all others of the window; false without a window. */
export function raiseOverlayView(host: BrowserWorkbench, view: WebContentsView, rect: object): boolean {
  const contentView = host.mainWindow?.contentView;
  if (!contentView) return false;
  view.setBounds(boundsOf(rect));
  // Adding a view that is there already raises it, which the view lifecycle would not do.
  contentView.addChildView(view);
  view.setVisible(true);
  return true;
}

export function removeOverlayView(host: BrowserWorkbench, view: WebContentsView): void {
  try {
    host.mainWindow?.contentView.removeChildView(view);
  } catch {
    // Hidden it is in nobody's way, and its disposal tries again.
  }
}

export function isOverlayAlive(view: WebContentsView | null | undefined): view is WebContentsView {
  return view?.webContents?.isDestroyed() === false && !view.webContents.isCrashed();
}
