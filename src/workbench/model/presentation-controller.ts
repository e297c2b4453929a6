import { textOf } from '../../base/text.js';
import type {
  LoadFailure,
  PresentationPhase,
  PresentationSnapshot,
  SurfaceRect,
  TabPresentationSnapshot,
} from './types.js';

export interface PresentationControllerOptions {
  /** The session's active tab, asked afresh at every read. */
  getActiveTabId?: (workbenchId: string) => string | null;
  /** Called once for every accepted change, before the operation returns. */
  onChange?: (snapshot: PresentationSnapshot) => void;
}

export interface TabAddress {
  workbenchId: string;
  tabId: string;
}

export interface TabRegistration extends TabAddress {
  /** An "about:blank" document counts as usable. */
  allowBlankReady?: boolean;
  documentRevision?: number;
  /** The view epoch. */
  epoch?: number;
  url?: string;
}

/** What a page event belongs to. An event of another view epoch than the tab's is refused. */
export interface TabEvent extends TabAddress {
  epoch?: number | null;
}

export interface TabNavigationEvent extends TabEvent {
  navigationEpoch?: number;
}

export interface TabDocumentEvent extends TabNavigationEvent {
  documentRevision?: number;
  url?: string;
}

interface TabPresentationState {
  allowBlankReady: boolean;
  documentRevision: number;
  epoch: number;
  /** Latched for the current navigation epoch; whatever moves that epoch on clears it. */
  failure: LoadFailure | null;
  /** The committed document has been confirmed presentable. */
  hasUsableDocument: boolean;
  loading: boolean;
  navigationEpoch: number;
  /** The tab has no native surface. */
  suspended: boolean;
  url: string;
}

interface WorkbenchPresentationState {
  workbenchId: string;
  primaryVisible: boolean;
  rect: SurfaceRect | null;
  tabs: Map<string, TabPresentationState>;
}

/**
 * Decides whether the active tab's native page may be shown on its session's primary surface.
 *
 * A shown document stays shown until the next one commits; a new document is shown once its first frame is confirmed;
 * the first failure of a navigation hides the page until a newer navigation starts. Document operations answer null
 * when they are refused, and then nothing has changed and nothing was published. The snapshot that an accepted one
 * returns describes the session's active tab, which need not be the tab that was changed.
 */
export class BrowserPresentationController {
  private readonly getActiveTabId: (workbenchId: string) => string | null;
  private readonly onChange: (snapshot: PresentationSnapshot) => void;
  private readonly workbenches = new Map<string, WorkbenchPresentationState>();

  constructor(options: PresentationControllerOptions = {}) {
    this.getActiveTabId = options.getActiveTabId ?? (() => null);
    this.onChange = options.onChange ?? (() => {});
  }

  /** Leaves the record of a tab that is already registered as it is. */
  registerTab(registration: TabRegistration): PresentationSnapshot | null {
    const { workbenchId } = registration;
    const tabId = textOf(registration.tabId);
    const workbench = this.ensureWorkbench(workbenchId);
    if (!workbench) return null;
    if (tabId && !workbench.tabs.has(tabId)) workbench.tabs.set(tabId, newTabState(registration));
    return this.publish(workbenchId);
  }

  /** Starts the tab afresh for a new native view, under the given view epoch or else the next one. */
  replaceTabView(registration: TabRegistration): PresentationSnapshot | null {
    const { workbenchId } = registration;
    const tabId = textOf(registration.tabId);
    const workbench = tabId ? this.ensureWorkbench(workbenchId) : null;
    if (!workbench) return null;
    const epoch = registration.epoch || (workbench.tabs.get(tabId)?.epoch ?? 0) + 1;
    workbench.tabs.set(tabId, newTabState({ ...registration, epoch }));
    return this.publish(workbenchId);
  }

  unregisterTab({ workbenchId, tabId }: TabAddress): void {
    const workbench = this.find(workbenchId);
    if (!workbench) return;
    workbench.tabs.delete(textOf(tabId));
    this.publish(workbenchId);
  }

  destroyWorkbench(workbenchId: string): void {
    if (!this.workbenches.delete(textOf(workbenchId))) return;
    this.onChange({ ...emptySnapshot(workbenchId), phase: 'destroyed' });
  }

  hideAllPrimarySurfaces(): void {
    for (const workbench of this.workbenches.values()) {
      if (!workbench.primaryVisible) continue;
      workbench.primaryVisible = false;
      this.publish(workbench.workbenchId);
    }
  }

  /** Absent fields stay as they are; a null rectangle is forgotten. */
  setPrimarySurface(surface: {
    workbenchId: string;
    rect?: SurfaceRect | null;
    visible?: boolean;
  }): PresentationSnapshot | null {
    const workbench = this.ensureWorkbench(surface.workbenchId);
    if (!workbench) return null;
    if (surface.visible !== undefined) workbench.primaryVisible = surface.visible;
    if (surface.rect !== undefined) workbench.rect = surface.rect || null;
    return this.publish(surface.workbenchId);
  }

  /** Publishes after the active tab has changed. */
  refreshActiveTab({ workbenchId, tabId }: TabAddress): PresentationSnapshot | null {
    return this.find(workbenchId)?.tabs.has(textOf(tabId)) ? this.publish(workbenchId) : null;
  }

  surfaceRect(workbenchId: string): SurfaceRect | null {
    return this.find(workbenchId)?.rect ?? null;
  }

  snapshot(workbenchId: string): PresentationSnapshot {
    const workbench = this.find(workbenchId);
    const activeTabId = workbench ? this.getActiveTabId(workbench.workbenchId) : null;
    const tab = activeTabId ? workbench?.tabs.get(activeTabId) : undefined;
    if (!workbench || !tab) return emptySnapshot(workbenchId);
    return {
      activeTabId,
      committedUrl: tab.url,
      documentRevision: tab.documentRevision,
      error: tab.failure,
      id: workbench.workbenchId,
      navigationEpoch: tab.navigationEpoch,
      nativeVisible: workbench.primaryVisible && tab.hasUsableDocument && !tab.suspended && !tab.failure,
      phase: phaseOf(tab),
      viewEpoch: tab.epoch,
      workbenchId: workbench.workbenchId,
    };
  }

  tabSnapshot(workbenchId: string, tabId: string): TabPresentationSnapshot | null {
    const workbench = this.find(workbenchId);
    const tab = workbench?.tabs.get(textOf(tabId));
    if (!workbench || !tab) return null;
    return {
      committedUrl: tab.url,
      documentRevision: tab.documentRevision,
      epoch: tab.epoch,
      error: tab.failure,
      hasUsableDocument: tab.hasUsableDocument,
      loading: tab.loading,
      navigationEpoch: tab.navigationEpoch,
      phase: phaseOf(tab),
      workbenchId: workbench.workbenchId,
    };
  }

  /** A new main-frame navigation; it must be newer than the tab's. What is shown stays shown. */
  beginNavigation(event: TabNavigationEvent): PresentationSnapshot | null {
    return this.mutateTab(event, (tab) => {
      if (nextNavigationEpoch(tab, event) <= tab.navigationEpoch) return false;
      startLoading(tab, event);
      return true;
    });
  }

  markLoading(event: TabNavigationEvent): PresentationSnapshot | null {
    return this.mutateTab(event, (tab) => {
      if (nextNavigationEpoch(tab, event) < tab.navigationEpoch) return false;
      startLoading(tab, event);
      return true;
    });
  }

  /** The new document replaces the shown one, and stays hidden until `markReady`. */
  markCommitted(event: TabDocumentEvent): PresentationSnapshot | null {
    return this.mutateTab(event, (tab) => {
      if (isOtherNavigation(tab, event) || tab.failure) return false;
      storeDocument(tab, event);
      tab.hasUsableDocument = false;
      tab.suspended = false;
      return true;
    });
  }

  /** A move within the document, whichever navigation the document came from. */
  markInPage(event: TabEvent & { url?: string }): PresentationSnapshot | null {
    return this.mutateTab(event, (tab) => {
      if (tab.failure) return false;
      tab.url = event.url || tab.url;
      tab.hasUsableDocument ||= isPresentable(tab);
      tab.suspended = false;
      return true;
    });
  }

  /** The document's first frame is confirmed. Refused for an older document than the committed one. */
  markReady(event: TabDocumentEvent): PresentationSnapshot | null {
    return this.mutateTab(event, (tab) => {
      const isOlder = isFiniteNumber(event.documentRevision) && event.documentRevision < tab.documentRevision;
      if (isOtherNavigation(tab, event) || isOlder || tab.failure) return false;
      storeDocument(tab, event);
      tab.hasUsableDocument = isPresentable(tab);
      tab.loading = false;
      tab.suspended = false;
      return true;
    });
  }

  markStopped(event: TabEvent): PresentationSnapshot | null {
    return this.mutateTab(event, (tab) => {
      tab.loading = false;
      return true;
    });
  }

  /** Keeps the first failure of a navigation: it carries the engine's own code and URL. */
  markFailed(event: TabNavigationEvent & { error?: unknown }): PresentationSnapshot | null {
    return this.mutateTab(event, (tab) => {
      if (isOtherNavigation(tab, event)) return false;
      tab.failure ??= normalizeLoadFailure(event.error);
      tab.loading = false;
      return true;
    });
  }

  /** A popup's page that was ready before it became a tab. */
  adoptReadyDocument({
    workbenchId,
    tabId,
    epoch,
    url,
    documentRevision = 1,
  }: Omit<TabDocumentEvent, 'navigationEpoch'>) {
    return this.markReady({ workbenchId, tabId, epoch, url, documentRevision });
  }

  /** The tab lost its native view, whichever that was. */
  suspendTab({ workbenchId, tabId }: TabAddress): PresentationSnapshot | null {
    return this.mutateTab({ workbenchId, tabId }, (tab) => {
      tab.failure = null;
      tab.hasUsableDocument = false;
      tab.loading = false;
      tab.suspended = true;
      return true;
    });
  }

  /** `change` answers false, before it changes anything, to refuse. */
  private mutateTab(event: TabEvent, change: (tab: TabPresentationState) => boolean): PresentationSnapshot | null {
    const tab = this.find(event.workbenchId)?.tabs.get(textOf(event.tabId));
    if (!tab) return null;
    if (event.epoch !== undefined && event.epoch !== null && event.epoch !== tab.epoch) return null;
    return change(tab) ? this.publish(event.workbenchId) : null;
  }

  private find(workbenchId: string): WorkbenchPresentationState | undefined {
    return this.workbenches.get(textOf(workbenchId));
  }

  private ensureWorkbench(id: string): WorkbenchPresentationState | null {
    const workbenchId = textOf(id);
    if (!workbenchId) return null;
    let workbench = this.workbenches.get(workbenchId);
    if (!workbench) {
      workbench = { workbenchId, primaryVisible: false, rect: null, tabs: new Map() };
      this.workbenches.set(workbenchId, workbench);
    }
    return workbench;
  }

  private publish(workbenchId: string): PresentationSnapshot {
    this.onChange(this.snapshot(workbenchId));
    return this.snapshot(workbenchId);
  }
}

function newTabState(registration: TabRegistration): TabPresentationState {
  const { allowBlankReady = false, documentRevision, epoch, url = '' } = registration;
  return {
    allowBlankReady,
    documentRevision: isFiniteNumber(documentRevision) ? Math.max(0, documentRevision) : 0,
    epoch: isFiniteNumber(epoch) ? epoch : 0,
    failure: null,
    hasUsableDocument: false,
    loading: !isBlankUrl(url),
    navigationEpoch: 0,
    suspended: false,
    url,
  };
}

function emptySnapshot(id: string): PresentationSnapshot {
  const workbenchId = textOf(id);
  return {
    activeTabId: null,
    committedUrl: '',
    documentRevision: 0,
    error: null,
    id: workbenchId,
    navigationEpoch: 0,
    nativeVisible: false,
    phase: 'blank',
    viewEpoch: 0,
    workbenchId,
  };
}

function phaseOf(tab: TabPresentationState): PresentationPhase {
  if (tab.suspended) return 'suspended';
  if (tab.failure) return 'failed';
  if (tab.loading) return tab.hasUsableDocument ? 'loading' : 'preparing';
  return tab.hasUsableDocument ? 'ready' : 'blank';
}

/** The epoch that the event names, or the one after the tab's. */
function nextNavigationEpoch(tab: TabPresentationState, { navigationEpoch }: TabNavigationEvent): number {
  return isFiniteNumber(navigationEpoch) ? navigationEpoch : tab.navigationEpoch + 1;
}

function isOtherNavigation(tab: TabPresentationState, { navigationEpoch }: TabNavigationEvent): boolean {
  return isFiniteNumber(navigationEpoch) && navigationEpoch !== tab.navigationEpoch;
}

/** Only a newer navigation clears a failure. */
function startLoading(tab: TabPresentationState, event: TabNavigationEvent): void {
  const next = nextNavigationEpoch(tab, event);
  if (next > tab.navigationEpoch) {
    tab.navigationEpoch = next;
    tab.failure = null;
  }
  tab.loading = true;
  tab.suspended = false;
}

function storeDocument(tab: TabPresentationState, { documentRevision, url }: TabDocumentEvent): void {
  tab.url = url || tab.url;
  if (isFiniteNumber(documentRevision)) tab.documentRevision = documentRevision;
}

function isPresentable(tab: TabPresentationState): boolean {
  return tab.allowBlankReady || !isBlankUrl(tab.url);
}

function isBlankUrl(url: string): boolean {
  return url === '' || url === 'about:blank';
}

function isFiniteNumber(value: number | undefined): value is number {
  return Number.isFinite(value);
}

/** From a record with `code`, `description` and `url`, or from a bare text. Frozen, as snapshots share it. */
function normalizeLoadFailure(error: unknown): LoadFailure {
  if (typeof error !== 'object' || error === null) {
    return Object.freeze({ code: null, description: String(error || 'ERR_FAILED'), url: '' });
  }
  const { code, description, url } = error as { code?: unknown; description?: unknown; url?: unknown };
  const number = code === undefined || code === null || code === '' ? Number.NaN : Number(code);
  return Object.freeze({
    code: Number.isFinite(number) ? number : null,
    description: String(description || 'ERR_FAILED'),
    url: String(url ?? ''),
  });
}
