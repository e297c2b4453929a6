import { copyOf } from '../../base/long-texts.js';
import { MUTATING_ACTIONS, RPC_ACTIONS, SERIAL_BYPASS_ACTIONS, SESSION_ACTIONS } from '../rpc-actions.js';
import { firstText, type RpcRequest, sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { BrowserDecisionToken } from '../session/decision-token.js';
import { classifyActionEffect } from './action-effect.js';
import { holdForVerification } from './verification-gate.js';

type Fields = Record<string, unknown>;

/** One request on its way through the gates. */
interface ActionRequest {
  action: string;
  session: string;
  /** The session's active tab. */
  tabId: string;
  params: Fields;
}

/** During a takeover these still run: the agent has to hear of it, and may see what the user does. */
const TAKEOVER_ACTIONS = new Set(['acknowledgeIntervention', 'flagIntervention', 'observe']);

/** Clicks apart, what can have a page open a dialog of the desktop. */
const DIALOG_ACTIONS = new Set([
  ...['navigate', 'newTab', 'back', 'forward', 'reload', 'search'],
  ...['type', 'formSubmit', 'sendKeys', 'evaluate', 'evaluateJavaScript', 'element'],
]);

/** Above the time limit of a protocol command, so that a stuck one fails first, with its own error. */
const ACTION_TIME_MS = 90_000;
const TYPING_TIME_MS = 300_000;
const TYPING_ACTIONS = new Set(['type', 'fillForm', 'formSubmit']);
/** Node fires timers with a longer delay at once. */
const LONGEST_TIMEOUT_MS = 2 ** 31 - 1;

export const dispatchOperations = {
  /** One request of the agent: through the gates, to its operation, and back with what the agent has to know besides. */
  async handleRpc(request: RpcRequest, askedInTurn?: string | null): Promise<unknown> {
    const { action: name, id, workbenchId, params } = asFields(request);
    const action = firstText(name);
    const session = sessionKey(id, workbenchId);
    if (!RPC_ACTIONS.has(action)) {
      throw new BrowserRuntimeError('UNKNOWN_ACTION', `unknown browser action: ${action}`);
    }
    const call = { action, session, tabId: this._activeTabId(session), params: asFields(params) };
    const operation = () => perform(this, call);
    if (SERIAL_BYPASS_ACTIONS.has(action)) return complete(this, call, await operation(), null);

    const turn = askedInTurn ?? this.activeTurn(session);
    if (!TAKEOVER_ACTIONS.has(action)) {
      if (this._isInterventionPending(session)) return blockedByUser(this, call);
      // Whoever stopped the agent has also stopped what it had asked for by then.
      this._assertTurnLasts(session, turn, action);
    }
    this._assertDecisionToken(session, call.params, action);
    const permitted = holdForVerification(this, call, operation);
    if (typeof permitted !== 'function') return permitted;

    const before = this._browserDecisionToken(session);
    const passive = !MUTATING_ACTIONS.has(action) && call.params._quorPassiveRead === true;
    // The operation starts a microtask later, so that its first line already finds the session at work.
    const work = Promise.resolve().then(() => this._actionTurn.run(turn, permitted));
    if (DIALOG_ACTIONS.has(action)) {
      this._watchDesktopDialogs(session, { entry: this.workbenches.get(call.tabId), byKeys: true });
    }
    try {
      const result = await this._withActionTimeout(call.tabId, action, work, timeLimit(this, call), { passive });
      return complete(this, call, result, before);
    } catch (error) {
      if ((error as { code?: unknown } | null)?.code !== 'HUMAN_INTERVENTION_PENDING') throw error;
      return blockedByUser(this, call);
    }
  },

  _classifyActionEffect: classifyActionEffect,

  /** A time limit that a caller gave, when it is one. */
  _coerceTimeout(value: unknown, fallback: number): number {
    const time = Number(value);
    return Number.isFinite(time) && time > 0 ? time : fallback;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type DispatchOperations = typeof dispatchOperations;

function asFields(value: unknown): Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : {};
}

/** Looks the operation up at the call, so that one replaced on the host counts. */
function perform(runtime: ElectronBrowserRuntime, { action, session, tabId, params }: ActionRequest): unknown {
  const operation = (runtime as unknown as Record<string, (...args: unknown[]) => unknown>)[action]!;
  const target = SESSION_ACTIONS.has(action) ? session : tabId;
  if (action === 'navigate') return operation.call(runtime, target, params.url, params);
  if (action === 'cdp') {
    return operation.call(runtime, target, params.method, params.params, params.sessionId ?? params.session_id);
  }
  return operation.call(runtime, target, params);
}

/** A success that tells the agent to wait: the user is at the wheel. */
function blockedByUser(runtime: ElectronBrowserRuntime, { action, tabId }: ActionRequest): Fields {
  const blocked = { ok: false, blocked: 'human-intervention', interventionPending: true };
  return runtime._attachHumanState(tabId, action, blocked);
}

/** On a copy: an operation may answer with a record of the host's own state. */
function complete(
  runtime: ElectronBrowserRuntime,
  { action, session, tabId }: ActionRequest,
  result: unknown,
  before: BrowserDecisionToken | null,
): unknown {
  if (typeof result !== 'object' || result === null || Array.isArray(result)) return result;
  const token = runtime._browserDecisionToken(session);
  const told = Object.assign(copyOf(result), token && { __quorDecisionToken: token });
  const answer = runtime._attachHumanState(tabId, action, told);
  if (MUTATING_ACTIONS.has(action)) answer.effect ??= runtime._classifyActionEffect(action, before, token, session);
  const tab = runtime.workbenches.get(tabId);
  if (tab?.untoldDialogs.length && (MUTATING_ACTIONS.has(action) || action === 'observe')) {
    answer.dialogs ??= tab.untoldDialogs.splice(0);
  }
  const captcha = tab?.captchaState;
  if (action !== 'captchaState' && captcha?.detected) answer.captchaState ??= structuredClone(captcha);
  return answer;
}

/** Leaves room for the waits that the request itself asks for. */
function timeLimit(runtime: ElectronBrowserRuntime, { action, params }: ActionRequest): number {
  const waits = Object.keys(params)
    .filter((name) => /timeout_?ms$/i.test(name))
    .map((name) => runtime._coerceTimeout(params[name], 0));
  if (action === 'wait') waits.push(runtime._coerceTimeout(params.seconds, 0) * 1000);
  const own = TYPING_ACTIONS.has(action) ? TYPING_TIME_MS : ACTION_TIME_MS;
  return Math.min(own + waits.reduce((sum, wait) => sum + wait, 0), LONGEST_TIMEOUT_MS);
}
