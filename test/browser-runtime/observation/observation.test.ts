/*
 * Checks the parts from which an observation is made, with fake tabs and hand-written facts in
 * place of a browser. Elements get their numbers, facts about the page become lines before its
 * text, words become a captcha verdict with events, and frames are matched to their documents.
 * Much of this depends on what earlier calls left behind, so the order of the calls within a test
 * is part of what it checks. Where the protocol matters, client.send is replaced and a message can
 * arrive in the middle of an answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ObservedElement } from '../../../src/browser-runtime/dom/index.js';
import { withPrefixLines } from '../../../src/browser-runtime/observation/prefix-lines.js';
import { SYNTHETIC_SELECTOR_INDEX_BASE as BASE } from '../../../src/browser-runtime/observation/stable-indexes.js';
import type { WorkbenchEntry } from '../../../src/browser-runtime/workbench-entry.js';
import { startTabs } from '../fake-tabs.js';

/**
 * Fills in only index, tag and attributes; the cast hides that the other fields are absent, so a
 * test has to give whatever it relies on.
 */
const element = (facts: Partial<ObservedElement>) =>
  ({ index: 1, tag: 'button', attributes: {}, ...facts }) as ObservedElement;

test('an element keeps its number as long as it is there, and nobody else ever gets it', () => {
  const { runtime } = startTabs();
  // Goes into each call below, so that the numbers given for one list are known when the next one
  // comes.
  const state = {};
  const box = { left: 1, top: 2, width: 3, height: 4 } as never;
  // Builds new objects each time, so an element can be recognised only by its facts. The second
  // has the node id of the first but belongs to another session, and the last two differ in
  // nothing but the index they bring along.
  const list = () => [
    element({ backendNodeId: 42 }),
    element({ backendNodeId: 42, source: 'target-session', sessionId: 'S' }),
    element({ index: 3, selector: '#own', rect: box }),
    element({ index: 4, selector: '#own', rect: box }),
  ];
  const assign = (elements: ObservedElement[]) =>
    runtime._assignStableSelectorIndexes(state, elements).map(({ index }) => index);
  // The page's own element is numbered by its node id. The one from the other session can't have
  // 42 as well, and the last two have no node id, so these three count up from BASE.
  assert.deepEqual(assign(list()), [42, BASE, BASE + 1, BASE + 2]);
  // The index that the element came with is kept beside its new number.
  assert.equal(runtime._assignStableSelectorIndexes(state, list())[2]!.selectorIndex, 3);
  const [first, frame, own, twin] = list();
  // The numbers follow the elements and not their places: the list is turned round, and so are the
  // results.
  assert.deepEqual(assign([own!, frame!]), [BASE + 1, BASE]);
  // The twin has been away, and comes back as another.
  assert.deepEqual(assign([first!, own!, twin!, element({ selector: '#new' })]), [42, BASE + 1, BASE + 3, BASE + 4]);
});

test('the agent reads first how the page is', () => {
  // Below the view lie 960 - 800 - 0 = 160 pixels, and 160 / 800 gives the 0.2 pages in the lines
  // expected further down.
  const viewport = { height: 800, scrollY: 0, scrollHeight: 960, hasMoreAbove: false, hasMoreBelow: true };
  const stats = { totalElements: 120, linkCount: 3, shadowClosedCount: 1, imageCount: 2, ignoredByPaintOrderCount: 7 };
  // Only the first of the two is named in the overlay line, with its name trimmed and its quotes
  // escaped.
  const nodes = [
    { role: 'alertdialog', name: ' Leave "now"? ' },
    { role: 'dialog', name: 'Other' },
  ];
  const accessibility = { byBackendNodeId: new Map(nodes.map((node, at) => [at, node])) } as never;
  const page = { pendingRequestCount: 0, elementCount: 4 };
  const lines = (facts: object, text = 'TEXT') =>
    withPrefixLines({ text: [text], compactText: [] }, { ...page, ...facts }).text;
  // The line break in the message comes out as a written \n, so that a dialog can't spread over
  // several lines.
  const dialogs = [{ type: 'confirm', message: 'Leave?\nReally?', accepted: true }];
  assert.deepEqual(lines({ viewport, stats, accessibility, dialogs, readyState: 'interactive' }), [
    '<overlay name="Leave \\"now\\"?" occluding="7">页面上有打开的对话框/弹窗,它遮挡了页面其余约 7 个元素(那些当前不可点);只有弹窗内列出的元素可交互。先在弹窗内操作或关闭它,再继续。</overlay>',
    '<page_stats>Page still loading (readyState=interactive) - 3 links, 4 interactive, 0 iframes, 0 shadow(open), 1 shadow(closed), 2 images, 120 total elements, 7 occluded(behind overlay)</page_stats>',
    '<page_info>0.0 pages above, 0.2 pages below</page_info>',
    '<answered_dialogs>confirm "Leave?\\nReally?" (accepted)</answered_dialogs>',
    '[Start of page]',
    'TEXT',
    '[↓ ~0.2 screen(s) below — browser_scroll down to reveal]',
  ]);
  // An empty text is called an empty page only if no request is pending; with one in flight the
  // page counts as still loading, and a missing readyState is shown as a question mark. The last
  // case has 10 elements and is complete, so it gets no notice although its text is empty too.
  const notices: [facts: object, notice: string][] = [
    [{}, 'Page appears empty (SPA not loaded?) - '],
    [{ pendingRequestCount: 1 }, 'Page nearly empty and still loading (readyState=?, 1 request(s) in flight) - '],
    [
      {
        navigationFailure: {
          networkErrorCode: -118,
          errorDescription: 'ERR_CONNECTION_TIMED_OUT',
          validatedUrl: 'http://x/',
        },
      },
      'Navigation failed: ERR_CONNECTION_TIMED_OUT (-118) at http://x/ - ',
    ],
    [{ stats: { totalElements: 10 }, readyState: 'complete' }, ''],
  ];
  for (const [facts, notice] of notices) assert.ok(lines(facts, '')[0]!.startsWith(`<page_stats>${notice}0 links`));
});

test('a test for a person is told once, ends with its document, and is known from its words', () => {
  const { runtime, open, events } = startTabs();
  const entry: WorkbenchEntry = open('s');
  // With the watch switched off, a challenge can be cleared only by the calls to see below.
  runtime._armCaptchaClearWatch = () => {};
  const see = (pageText: string, documentRevision: number, options = {}) =>
    runtime._detectCaptcha(entry, { url: 'http://site/', pageText, documentRevision }, [], options);
  // Empties the list as it reads, so each call tells only what has happened since the one before.
  const told = () =>
    events
      .splice(0)
      .filter(({ type }) => type.startsWith('captcha.'))
      .map(({ type, payload }) => `${type} ${payload.documentRevision}`);
  const first = see('请输入验证码', 1);
  assert.deepEqual([first?.kind, first?.requiresUserInput], ['transcribable', false]);
  assert.equal(see('请输入验证码', 1)?.challengeId, first?.challengeId);
  assert.deepEqual(told(), ['captcha.detected 1']);
  // A new document revision ends the old challenge even though a test is still shown: the first is
  // cleared under its own revision before the second is detected under 2.
  assert.notEqual(see('请拖动滑块完成安全验证', 2)?.challengeId, first?.challengeId);
  assert.deepEqual(told(), ['captcha.cleared 1', 'captcha.detected 2']);
  see('拖动滑块', 2, { emitDetected: false });
  assert.deepEqual(told(), []);
  // The words of the puzzle are still there, but the message of success beside them outweighs
  // them.
  assert.equal(see('拖动滑块 验证成功', 2), null);
  assert.deepEqual(told(), ['captcha.cleared 2']);
  // The bare word counts in a short sentence, but not as part of captcha_id or after 240 other
  // characters. In the last text success is only a condition for going on, so the test still
  // stands.
  const words: [text: string, kind: string | undefined][] = [
    ['my captcha_id', undefined],
    ['Type the CAPTCHA here', 'transcribable'],
    ['Checking your browser', 'behavioral'],
    [`${'x'.repeat(240)} captcha`, undefined],
    ['拖动滑块,验证成功后继续', 'behavioral'],
  ];
  for (const [text, kind] of words) assert.equal(see(text, 3)?.kind, kind, text);
});

test('a frame of another site is known by the document that its own session tells of', async () => {
  const { runtime, open } = startTabs();
  const entry: WorkbenchEntry = open('s');
  const frame = (loaderId: string) => ({ frame: { id: 'F', loaderId } });
  // The page around it still shows the empty document that was in its place.
  const page = { frame: { id: 'P', loaderId: 'page' }, childFrames: [frame('empty')] };
  // Answers by session: without an id comes the page's tree with the outdated child, with one the
  // frame's own tree.
  entry.client.send = (async (_method: string, _params: object, sessionId?: string) => ({
    frameTree: sessionId ? frame('document') : page,
  })) as never;
  const frames = new Map();
  await runtime._collectFrameTreeFromSession(entry, { frames });
  const own = { sessionId: 'S', targetId: 'F', target: { type: 'iframe' } };
  // Both calls fill the same map, and the frame's own session has the last word on its loader id.
  await runtime._collectFrameTreeFromSession(entry, { frames, ...own });
  assert.equal(frames.get('F').loaderId, 'document');
});

test('a frame that goes on while it is looked at shows one document, under the name of that one', async () => {
  const { runtime, open, pages } = startTabs();
  const entry: WorkbenchEntry = open('s');
  await runtime._prepare(entry);
  const { debugger: page } = pages.get('s')!;
  const targetInfo = { targetId: 'F', type: 'iframe', url: 'http://other/', parentId: 'P' };
  page.say('Target.attachedToTarget', { sessionId: 'S', targetInfo });
  const go = (loaderId: string) => page.say('Page.frameNavigated', { frame: { id: 'F', loaderId } }, 'S');
  go('old');
  // One text for each evaluation: the first look gets 'old', a second one 'new'.
  const shown = ['old', 'new'];
  // The value is made before the navigation is announced, so the first answer holds the old
  // document while the frame already counts as the new one. Such a look must be dropped and
  // repeated; on the second, the loader id no longer changes.
  entry.client.send = (async (method: string) => {
    if (method !== 'Runtime.evaluate') return {};
    const value = { url: 'http://other/', elements: [element({ text: shown.shift()!, backendNodeId: 7 })] };
    go('new');
    return { result: { value } };
  }) as never;
  // With the other sources switched off, the elements can come only from the evaluation that is
  // faked above.
  const looks = { includeSnapshot: false, includeAccessibility: false, includeJsListeners: false };
  const seen = await runtime._observeAttachedTargets(entry, { ...looks, includeDomDocument: false, maxElements: 9 });
  assert.deepEqual(
    seen.elements.map(({ text, frameLoaderId }) => [text, frameLoaderId]),
    [['new', 'new']],
  );
});

test('a page that crashes while it is looked at is no empty page', async () => {
  const { runtime, open, pages } = startTabs();
  open('s');
  pages.get('s')!.isCrashed = () => true;
  await assert.rejects(runtime.observe('s', { includeTargets: false }), { code: 'STALE_DOCUMENT' });
});
