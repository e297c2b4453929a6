import { buildObserveExpression } from '../../src/browser-runtime/observation/collector.js';
import { startBrowser } from '../workbench/host/running-browser.js';

export interface Answer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: what a test expects of it is what it checks
  body: any;
}

/** The shell's browser with its runtime, and requests to it as the agent's backend sends them. */
export async function startAgent() {
  const browser = await startBrowser();
  const { url, token } = await browser.browser.ensureBrowserRuntimeServer();
  const runtime = browser.host.browserRuntime!;
  const ask = async (action: string, id: string, params: object = {}, extra: object = {}, signal?: AbortSignal) => {
    const response = await fetch(url, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}` },
      body: JSON.stringify({ action, id, params, ...extra }),
      signal: signal ?? null,
    });
    return { status: response.status, body: await response.json() } as Answer;
  };
  return {
    ...browser,
    runtime,
    url,
    token,
    ask,
    /** The result of an action that must succeed. */
    run: async (action: string, id: string, params?: object, extra?: object) => {
      const { status, body } = await ask(action, id, params, extra);
      if (status !== 200) throw new Error(`${action} failed: ${JSON.stringify(body)}`);
      return body.result;
    },
  };
}

export type Agent = Awaited<ReturnType<typeof startAgent>>;

const LOADED = `new Promise((done) => {
  if (document.readyState === 'complete') done();
  else addEventListener('load', done);
})`;

/** Waits until the page has its frames as well. An agent would not: some of them never come. */
export async function untilLoaded({ runtime }: Agent, session: string): Promise<void> {
  const { client } = runtime.workbenches.get(runtime._activeTabId(session))!;
  await client.send('Runtime.evaluate', { expression: LOADED, awaitPromise: true });
}

/** Leaves the agent the elements that the page itself lists, as when a page gives no snapshot. */
export async function listBySelectors({ runtime }: Agent, session: string) {
  const { client, selectorMap } = runtime.workbenches.get(runtime._activeTabId(session))!;
  const expression = buildObserveExpression();
  const { result } = await client.send('Runtime.evaluate', { expression, returnByValue: true });
  selectorMap.update(result.value.elements);
  return selectorMap.snapshot().elements;
}
