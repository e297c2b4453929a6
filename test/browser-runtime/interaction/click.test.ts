/*
 * Checks the decisions of a click without a browser: where the pointer presses, when the page's
 * own script clicks instead, and when nothing may happen. A fake debugger channel answers each
 * protocol command as a page with one button would and writes the pointer's events and the
 * script's click into steps. Tests compare these steps with the result or the error that click
 * hands back. The last test replaces the call into the page and looks only at the verdict on
 * checkboxes and radio buttons.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ObservedElement } from '../../../src/browser-runtime/dom/types.js';
import type { ToggleReading } from '../../../src/browser-runtime/interaction/toggles.page.js';
import { type FakePage, startTabs } from '../fake-tabs.js';

const BUTTON = { index: 7, tag: 'button', text: 'Buy', backendNodeId: 7, attributes: {} } as ObservedElement;
/**
 * The first piece lies at negative coordinates, outside the viewport of 100 by 80. The second
 * reaches from 10 to 40 and from 12 to 28, so its middle is (25, 20), the point in PRESS.
 */
const HIDDEN_AND_SHOWN = [
  [-20, -20, -10, -20, -10, -10, -20, -10],
  [10, 12, 40, 12, 40, 28, 10, 28],
];

interface Scene {
  quads?: number[][];
  occluded?: boolean;
  /** The input that the protocol refuses, or at which something else happens. */
  refused?: string;
  at?: [type: string, happens: () => void];
}

/** A tab that answers as a page with one button would, and what the click did to it. */
function startClick({ quads = HIDDEN_AND_SHOWN, occluded = false, refused, at }: Scene = {}) {
  const { runtime, pages, open } = startTabs();
  // Without a trajectory the pointer makes a single move, which keeps the steps exact, and without
  // pauses the retries take no time.
  Object.assign(runtime, { mouseTrajectory: false, clickActionableRetryMs: 0, _sleep: async () => {} });
  const entry = open('s');
  entry.selectorMap.update([BUTTON]);
  const steps: string[] = [];
  const channel = (pages.get('s') as FakePage).debugger;
  channel.respond = (method) => {
    // The command being answered is the last one sent, so the channel has to record it before it
    // asks for the answer.
    const command = channel.sent.at(-1)!;
    const { type, x, y, functionDeclaration = '' } = command.params as Record<string, string>;
    if (method === 'DOM.resolveNode') return { object: { objectId: 'button' } };
    if (method === 'DOM.getContentQuads') return { quads };
    if (method === 'Page.getLayoutMetrics') return { cssLayoutViewport: { clientWidth: 100, clientHeight: 80 } };
    if (method === 'Input.dispatchMouseEvent') {
      steps.push(`${type} ${x} ${y}`);
      // Runs while the command is under way, before its answer, so the click meets the change at
      // its next check.
      if (at && at[0] === type) at[1]();
      if (type === refused) command.refuse('refused');
    }
    if (method !== 'Runtime.callFunctionOn') return {};
    // Page scripts are told apart by words in their source. This marker and elementFromPoint below
    // have to stay in the scripts, or the fake would give them an empty answer.
    if (functionDeclaration.includes('quor-click-fallback')) {
      steps.push('script');
      return { result: { value: { tag: 'button', text: 'Buy now' } } };
    }
    const isTest = functionDeclaration.includes('elementFromPoint');
    return { result: isTest ? { value: { occluded, hitTag: occluded ? 'div' : 'button' } } : {} };
  };
  // Hands an error back instead of throwing it, so that a test can look at the steps and the error
  // together.
  const click = async (params: object = {}) => {
    try {
      return await runtime._clickResolvedElement(entry, BUTTON, undefined, { waitForDownload: false, ...params });
    } catch (error) {
      return error as Error & { code: string; details: Record<string, unknown> };
    }
  };
  return { runtime, entry, steps, click };
}

const PRESS = ['mouseMoved 25 20', 'mousePressed 25 20', 'mouseReleased 25 20'];

test('the pointer presses the piece that can be seen, and the page clicks where it can not', async () => {
  // The script clicks when the button is covered, has no shape or can't be pressed. With
  // allowOccluded the pointer presses all the same. In the last case the refused press is still
  // among the steps, because it is noted before it is refused.
  const cases: [Scene, params: object, steps: string[], result: object][] = [
    [{}, {}, PRESS, { x: 25, y: 20, clickPointSource: 'contentQuads' }],
    [{ occluded: true }, {}, ['script'], { fallbackReason: 'occluded', hitTag: 'div', text: 'Buy now' }],
    [{ occluded: true }, { allowOccluded: true }, PRESS, { fallbackReason: undefined }],
    [{ quads: [] }, {}, ['script'], { fallbackReason: 'no-geometry', x: undefined }],
    [{ refused: 'mousePressed' }, {}, [...PRESS.slice(0, 2), 'script'], { fallbackReason: 'mouse-dispatch-failed' }],
  ];
  for (const [scene, params, steps, expected] of cases) {
    const clicked = startClick(scene);
    const result = (await clicked.click(params)) as unknown as Record<string, unknown>;
    assert.deepEqual(clicked.steps, steps);
    for (const [name, value] of Object.entries(expected)) assert.equal(result[name], value, `${steps} ${name}`);
    // Whichever way the click was made, the indexes of the old look are given up with the reason
    // "click".
    assert.equal(clicked.entry.selectorMap.reason, 'click');
  }
});

test('nothing is pressed once the user has taken over or the agent has to look again', async () => {
  // The function names runtime before it is declared below. That works because it is called only
  // when the pointer moves.
  const scene: Scene = { at: ['mouseMoved', () => runtime.flagIntervention('s')] };
  const { runtime, steps, click, entry } = startClick(scene);
  assert.equal(((await click()) as { code: string }).code, 'HUMAN_INTERVENTION_PENDING');
  assert.deepEqual(steps, PRESS.slice(0, 1));
  // Nothing was clicked, so the map of the last look is kept.
  assert.equal(entry.selectorMap.size, 1);

  const stale = startClick();
  // Called after the pointer has moved and before it presses: the move is among the steps, the
  // press is not.
  const _quorBeforeClick = () => {
    throw stale.runtime._staleElementError(7);
  };
  assert.equal(((await stale.click({ _quorBeforeClick })) as { code: string }).code, 'STALE_ELEMENT_REFERENCE');
  assert.deepEqual(stale.steps, PRESS.slice(0, 1));
});

test('a click that must not be repeated is never made by the page, and tells whether it may have happened', async () => {
  // If the release is refused, the press has already gone out, so the click may have happened and
  // wasSent is true. In the other cases no pointer event was sent at all.
  const cases: [Scene, steps: string[], reason: string, wasSent: boolean][] = [
    [{ occluded: true }, [], 'occluded', false],
    [{ quads: [] }, [], 'no-geometry', false],
    [{ refused: 'mouseReleased' }, PRESS, 'mouse-dispatch-failed', true],
  ];
  for (const [scene, steps, reason, wasSent] of cases) {
    const clicked = startClick(scene);
    // allowOccluded is set here too, yet the covered button is still refused: failing closed
    // outweighs it.
    const params = { _quorFailClosedClick: true, _quorBeforeClick: () => {}, allowOccluded: true };
    const { code, details } = (await clicked.click(params)) as { code: string; details: Record<string, unknown> };
    assert.equal(code, 'FORM_SUBMIT_CLICK_UNSAFE');
    assert.deepEqual([details.reason, details.dispatchAttempted], [reason, wasSent]);
    assert.equal('beforeDispatch' in details, !wasSent);
    assert.deepEqual(clicked.steps, steps);
  }
});

test('a checkbox or radio button that the press has not changed is clicked once more, unless its page decides', async () => {
  const reading = (checked: boolean, wasClicked: boolean): ToggleReading => ({ checked, wasClicked });
  // The box was off before. If no click reached it, it is clicked again. If one did and it is
  // still off, the page has decided, unless what it tells went from "false" to "true", which
  // counts as on. A radio button is clicked again even then.
  const cases: [type: string, after: ToggleReading, verdict: [checked: boolean, again: boolean]][] = [
    ['checkbox', reading(true, true), [true, false]],
    ['checkbox', reading(false, false), [true, true]],
    ['checkbox', reading(false, true), [false, false]],
    ['checkbox', { ...reading(false, true), told: 'true' }, [true, false]],
    ['RADIO', reading(false, true), [true, true]],
  ];
  for (const [type, after, [checked, toggleFallback]] of cases) {
    const { runtime, entry } = startClick();
    // Stands in for both calls into the page: the second click succeeds, and any other script gets
    // the reading of the case.
    runtime._callOnElement = (async (_entry: unknown, _element: unknown, script: () => unknown) =>
      script.name === 'clickToggle' ? true : after) as never;
    const element = { ...BUTTON, tag: 'INPUT', type };
    const verdict = await runtime._verifyToggleClick(entry, element, undefined, { checked: false, told: 'false' });
    assert.deepEqual(verdict, { checked, toggleFallback }, type);
  }
});
