import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { type ActionActivityOperations, actionActivityOperations } from './actions/action-activity.js';
import { type DispatchOperations, dispatchOperations } from './actions/dispatch.js';
import { type HostActionOperations, hostActionOperations } from './actions/host-actions.js';
import { type TargetActionOperations, targetActionOperations } from './actions/target-actions.js';
import { type BrowserIoOperations, installBrowserIoOperations } from './browser-io/browser-io-operations.js';
import { type ContentOperations, installContentOperations } from './content/content-operations.js';
import { BrowserRuntimeEventBus } from './events/event-bus.js';
import { EVENT_TYPES } from './events/event-types.js';
import { type InputOperations, installInputOperations } from './input/input-operations.js';
import { installOperations } from './install-operations.js';
import { type ClickOperations, installClickOperations } from './interaction/click-operations.js';
import type { VisualEvidence } from './interaction/visual-evidence.js';
import { installNavigationOperations, type NavigationOperations } from './navigation/navigation-operations.js';
import { installObservationOperations, type ObservationOperations } from './observation/observation-operations.js';
import { emptyUrlPolicy, type UrlPolicy } from './policies/url-policy.js';
import { urlPolicyOperations } from './policies/url-policy-operations.js';
import { sessionKey } from './rpc-request.js';
import type { BrowserRuntimeOptions } from './runtime-options.js';
import { DEFAULT_TUNING, type RuntimeTuning } from './runtime-tuning.js';
import { installSessionOperations, type SessionOperations } from './session/session-operations.js';
import type { BrowserContext, InterventionLatch, TabGroup } from './session/session-state.js';
import type { ControlState } from './visual/control-state.js';
import { REPORT_BINDING } from './visual/takeover-watch.js';
import { installVisualOperations, type VisualOperations } from './visual/visual-operations.js';
import type { WorkbenchEntry } from './workbench-entry.js';
import { type WorkbenchRegistryOperations, workbenchRegistryOperations } from './workbench-registry.js';

type UrlPolicyOperations = typeof urlPolicyOperations;

/**
 * The browser runtime: it takes the agent's actions through its gates and runs them on the tabs that the shell owns.
 * The operations are written in families, which are installed below.
 */
export class ElectronBrowserRuntime {
  readonly getView: BrowserRuntimeOptions['getView'];
  readonly getViewEpoch: BrowserRuntimeOptions['getViewEpoch'];
  readonly resolveActiveTab: BrowserRuntimeOptions['resolveActiveTab'];
  readonly createPagePopup: BrowserRuntimeOptions['createPagePopup'];
  readonly runNavigationCommand: BrowserRuntimeOptions['runNavigationCommand'];
  readonly assertNavigationCurrent: BrowserRuntimeOptions['assertNavigationCurrent'];
  readonly releaseNavigation: BrowserRuntimeOptions['releaseNavigation'];
  readonly onActionActivity: BrowserRuntimeOptions['onActionActivity'];
  readonly onOperatingStateChange: BrowserRuntimeOptions['onOperatingStateChange'];
  readonly tabController: BrowserRuntimeOptions['tabController'];
  readonly log: (line: string) => void;
  readonly downloadsPath: string;
  operatingVisuals: boolean;
  postClickSettle: boolean;

  /** By tab id. A record in here is never retired. */
  readonly workbenches = new Map<string, WorkbenchEntry>();
  /** Protocol messages carry request headers and bodies, so the history must not keep them. */
  readonly eventBus = new BrowserRuntimeEventBus({
    retain: (type) => type !== EVENT_TYPES.CDP_MESSAGE,
    log: (line) => this.log(line),
  });
  /** For tabs that are yet to come, of any session. */
  _defaultUrlPolicy: UrlPolicy = emptyUrlPolicy();

  // By session id.
  readonly sessionTabs = new Map<string, TabGroup>();
  readonly sessionContexts = new Map<string, BrowserContext>();
  /** How often the session's list of tabs has changed. */
  readonly _tabListGeneration = new Map<string, number>();
  /** The last turn of each session, which may have ended. */
  readonly _controlStates = new Map<string, ControlState>();
  readonly _controlRevisions = new Map<string, number>();
  /** The last queued change of what the session's pages show of a turn. */
  readonly _operatingTransitions = new Map<string, Promise<unknown>>();
  readonly _interventions = new Map<string, InterventionLatch>();
  /** Actions in flight, without the agent's quiet reads. */
  readonly _activeActionCounts = new Map<string, number>();

  /** The agent's turn in which the action that runs here was asked for, however late it looks. */
  readonly _actionTurn = new AsyncLocalStorage<string | null>();
  /** Every action in flight, by tab id. */
  readonly _tabActivityCounts = new Map<string, number>();
  /** Who waits for a session to have nothing in flight, by session id. */
  readonly _idleWaiters = new Map<string, (() => void)[]>();
  /** What screenshots have shown, by the token that licenses one click on it. */
  readonly _visualEvidence = new Map<string, VisualEvidence>();
  /** Of the last action in each session that can have a page open a dialog of the desktop. */
  readonly _endDialogWatch = new Map<string, () => void>();
  _formSubmitMutationWatchSequence = 0;
  /** Begins every challenge id, so that those of an earlier run of the shell don't match. */
  readonly captchaChallengeEpoch = randomUUID();
  captchaChallengeSequence = 0;

  constructor(options: BrowserRuntimeOptions = {}) {
    this.getView = options.getView;
    this.getViewEpoch = options.getViewEpoch;
    this.resolveActiveTab = options.resolveActiveTab;
    this.createPagePopup = options.createPagePopup;
    this.runNavigationCommand = options.runNavigationCommand;
    this.assertNavigationCurrent = options.assertNavigationCurrent;
    this.releaseNavigation = options.releaseNavigation;
    this.onActionActivity = options.onActionActivity;
    this.onOperatingStateChange = options.onOperatingStateChange;
    this.tabController = options.tabController;
    this.log = options.log ?? (() => {});
    this.downloadsPath = options.downloadsPath ?? '';
    this.operatingVisuals = options.operatingVisuals ?? true;
    this.postClickSettle = options.postClickSettle ?? true;
    Object.assign(this, DEFAULT_TUNING);
    this.eventBus.on(EVENT_TYPES.CDP_ATTACHED, ({ payload }) => this._renewAttachment(payload.id));
    this.eventBus.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => {
      if (payload.method !== 'Runtime.bindingCalled' || payload.params.name !== REPORT_BINDING) return;
      const entry = this.workbenches.get(payload.id);
      // The page can't tell a late press of the agent from the user's, of whom the engine tells too.
      if (entry && !entry.client.isPressing) this._takeOver(entry);
    });
    this.eventBus.on(EVENT_TYPES.TAB_OPEN_REQUESTED, ({ payload: { id, sessionId }, timestamp }) => {
      const pendingTabOpen = { ...(id ? { sourceTabId: String(id) } : {}), requestedAt: timestamp };
      this._updateBrowserContext(sessionKey(sessionId, id), { pendingTabOpen }, 'tab.open_requested');
    });
  }

  /** Lets go of every tab, for good. */
  async stop(): Promise<void> {
    await Promise.all([...this.workbenches.keys()].map((tabId) => this.unregisterWorkbench(tabId)));
  }
}

export interface ElectronBrowserRuntime
  extends RuntimeTuning,
    WorkbenchRegistryOperations,
    ActionActivityOperations,
    DispatchOperations,
    HostActionOperations,
    TargetActionOperations,
    NavigationOperations,
    BrowserIoOperations,
    ContentOperations,
    ObservationOperations,
    ClickOperations,
    InputOperations,
    UrlPolicyOperations,
    SessionOperations,
    VisualOperations {}

installOperations(ElectronBrowserRuntime, workbenchRegistryOperations);
installOperations(ElectronBrowserRuntime, actionActivityOperations);
installOperations(ElectronBrowserRuntime, dispatchOperations);
installOperations(ElectronBrowserRuntime, hostActionOperations);
installOperations(ElectronBrowserRuntime, targetActionOperations);
installOperations(ElectronBrowserRuntime, urlPolicyOperations);
installNavigationOperations(ElectronBrowserRuntime);
installBrowserIoOperations(ElectronBrowserRuntime);
installContentOperations(ElectronBrowserRuntime);
installObservationOperations(ElectronBrowserRuntime);
installClickOperations(ElectronBrowserRuntime);
installInputOperations(ElectronBrowserRuntime);
installSessionOperations(ElectronBrowserRuntime);
installVisualOperations(ElectronBrowserRuntime);
