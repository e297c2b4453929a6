/*
 * Lets a page open windows in three ways in a real browser and checks that every one ends up as a
 * tab of the page's session. The browser, the site and the session are set up once, and the cases
 * run one after another in the same opener page. Each case therefore closes its tab and sees the
 * opener shown again before the next begins.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { TabsStateEntry } from '../../../src/workbench/model/index.js';
import { type Site, startSite } from '../../harness/site.js';
import { PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

const id = 'popups';
let browser: RunningBrowser;
let site: Site;
before(async () => {
  site = await startSite({
    '/posted': (_request, response, body) =>
      response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<title>${body}</title>posted`),
  });
  browser = await startBrowser();
  await browser.ask('quor:browser:create', { id, url: site.url('/opener') });
  browser.ask('quor:browser:present', { id, rect: PANE });
  await until('the opener is shown', () => browser.shown().length);
});
after(async () => {
  await browser.stop();
  await site.close();
});

test('A window that a page opens becomes a tab, with its page as it is', async () => {
  const { ask, host, lastEvent, shown } = browser;
  const opener = host.livePage(id)!;
  // Every window request of the opener goes to the popup controller. The session id also serves as
  // the source tab id, since a session's first tab bears that id.
  opener.setWindowOpenHandler((details) =>
    host.browserPopupController.create({ details, openerWebContents: opener, sessionId: id, sourceTabId: id }),
  );
  const cases: [script: string, url: string, title: string][] = [
    [`window.open('/plain')`, site.url('/plain'), '/plain'],
    [`const w = window.open(''); w.document.write('<title>written</title>by hand')`, 'about:blank', 'written'],
    [
      `document.body.innerHTML = '<form method=post action=/posted target=_blank><input name=a value=b>';
       document.forms[0].submit()`,
      site.url('/posted'),
      'a=b',
    ],
  ];
  for (const [script, url, title] of cases) {
    // The closing 1 gives the script a result that can be sent back, which a window object could
    // not, and true makes the call count as a user gesture.
    await opener.executeJavaScript(`{ ${script} }; 1`, true);
    const tab = () => (lastEvent('tabs.state')!.tabs as TabsStateEntry[]).at(-1)!;
    await until(`${title} is shown`, () => tab().title === title && shown().join() === tab().tabId);
    const { tabId } = tab();
    assert.equal(tab().url, url);
    assert.deepEqual(await ask('quor:browser:closeTab', { id, tabId }), { ok: true });
    assert.deepEqual(shown(), [id]);
  }
  // One request for each address proves that no page was loaded a second time for its tab, and
  // that the form was still sent as a POST.
  assert.deepEqual(
    site.requests.filter((request) => /plain|posted/.test(request)),
    ['GET /plain', 'POST /posted'],
  );
});
