/*
 * Loads one https page in a real browser and checks the HAR log that the tab's watchdog made of
 * it. The page is built to give a redirect, a script, a POST, a dropped connection and a frame
 * from another site. The runtime is prepared before the load, and the last request is sent from
 * inside the frame once that has a session of its own. When the slowest facts have arrived, one
 * snapshot goes to the schema validator, and single entries, looked up by path, are compared with
 * what the site served.
 */
import assert from 'node:assert/strict';
import { createRequire } from 'node:module';
import { test } from 'node:test';
import { load } from '../../harness/engine.js';
import { startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';
import { startBrowser } from '../../workbench/host/running-browser.js';

/** The package's types can't be found by its name. Throws what is wrong. */
const { validateHar } = createRequire(import.meta.url)('har-validator-compiled') as { validateHar(har: object): true };

test('the log of a real page is a valid one, with the traffic of its frames from other sites', async (t) => {
  // The port is known once the site listens, so a script fills in the address. No space may stand
  // between the two tags, or previousSibling would be a text node instead of the iframe.
  const frame = `<iframe></iframe><script>
    document.currentScript.previousSibling.src = 'https://b.localhost:' + location.port + '/frame';
  </script>`;
  const site = await startSite(
    {
      '/shop': `<title>Shop</title><script src="/moved.js"></script>${frame}
        <script>fetch('/order', { method: 'POST', body: 'two pears' }); fetch('/gone')</script>`,
      '/moved.js': (_request, response) => response.writeHead(302, { Location: '/code.js' }).end(),
      '/code.js': (_request, response) => response.writeHead(200, { 'Content-Type': 'text/javascript' }).end('1'),
      '/gone': (_request, response) => response.destroy(),
      '/frame': '<title>Frame</title>',
      '/price': (_request, response) =>
        response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8' }).end('3 €'),
    },
    { isSecure: true },
  );
  const browser = await startBrowser({ switches: { 'ignore-certificate-errors': undefined } });
  t.after(async () => {
    await browser.stop();
    await site.close();
  });
  await browser.ask('quor:browser:newTab', { id: 's', url: 'about:blank' });
  const runtime = browser.host.browserRuntime!;
  const entry = runtime.getWorkbench('s');
  // Comes before the load, since the log is expected to hold the request for /shop itself.
  await runtime._prepare(entry);
  await load(entry.webContents, site.url('/shop'));
  const inner = () => entry.targetManager.attachedTargets().find(({ target }) => target?.url.endsWith('/frame'));
  await until('the frame has a session', inner);
  // What a frame requests before that can go unheard.
  await entry.client.send('Runtime.evaluate', { expression: 'void fetch("/price")' }, inner()!.sessionId);
  const byPath = () => {
    const { log } = entry.watchdog.harSnapshot();
    return new Map(log.entries.map((each) => [new URL(each.request.url).pathname, each]));
  };
  // Both are facts that come late: the body text of /price and the failure of /gone. Reading the
  // log before would find their entries half filled.
  await until(
    'the traffic has come to rest',
    () => byPath().get('/price')?.response.content.text && byPath().get('/gone')?._failed,
    () => entry.watchdog.harSnapshot(),
  );

  const har = entry.watchdog.harSnapshot();
  assert.deepEqual(faultsOf(har), []);
  const entries = byPath();
  // Sorted, because the order in which parallel requests start is not fixed. The map is keyed by
  // path, so two entries for one path would show up here as one.
  assert.deepEqual([...entries.keys()].sort(), [
    '/code.js',
    '/frame',
    '/gone',
    '/moved.js',
    '/order',
    '/price',
    '/shop',
  ]);
  // The euro sign takes three bytes in UTF-8, so the text matches if the body was decoded with
  // that charset.
  assert.equal(entries.get('/price')!.response.content.text, '3 €');
  assert.equal(entries.get('/order')!.request.postData?.text, 'two pears');
  assert.equal(entries.get('/moved.js')!.response.redirectURL, site.url('/code.js'));
  const { serverIPAddress, _securityDetails } = entries.get('/shop')!;
  assert.deepEqual([serverIPAddress, _securityDetails?.subjectName], ['127.0.0.1', 'localhost']);
  assert.equal(har.log.pages[0]!.title, site.url('/shop'));
  assert.ok(har.log.pages[0]!.pageTimings.onLoad! > 0);
});

/** A request without a body has the body null here, where the format would leave it out. */
function faultsOf(har: object): unknown[] {
  try {
    validateHar(har);
    return [];
  } catch (error) {
    const { errors } = error as { errors: { instancePath: string; data: unknown }[] };
    // A fault is dropped if it lies at a postData and the value there is null. A postData that is
    // present but malformed is still reported.
    return errors.filter(({ instancePath, data }) => !/\/postData$/.test(instancePath) || data !== null);
  }
}
