import type { BrowserTabManager } from '../../../../src/workbench/model/index.js';
import { type PageEvents, ThinHost } from '../thin-host.js';

type TabOperation =
  | 'addTab'
  | 'createBrowserView'
  | 'destroyBrowserView'
  | 'hibernateBrowserSession'
  | 'removeTab'
  | 'reorderTab'
  | 'restoreTabs'
  | 'setActiveTab';

/** A call of the tab manager, an event of a tab's page by the engine's name, or what the host learns of a session. */
export type Input =
  | { [Name in TabOperation]: readonly ['call', Name, ...Parameters<BrowserTabManager[Name]>] }[TabOperation]
  | { [Name in keyof PageEvents]: readonly ['page', tabId: string, Name, PageEvents[Name]?] }[keyof PageEvents]
  | readonly ['show' | 'agent starts' | 'agent ends', sessionId: string];

/** A `tabs.state` or `presentation.state` payload: what differs from the session's one before. Null: the field is gone. */
export type Output = readonly [type: string, difference: Readonly<Record<string, unknown>>];

/** An input, followed by all that the UI is sent for it. */
export type ReplayStep = readonly [Input, ...Output[]];

export async function replay(inputs: readonly Input[]): Promise<ReplayStep[]> {
  const host = new ThinHost();
  const last = new Map<string, Record<string, unknown>>();
  const steps: ReplayStep[] = [];
  for (const input of inputs) {
    const result = enter(host, input);
    await host.settle();
    await result;
    const sent = host.sent.splice(0).filter(({ type }) => type === 'tabs.state' || type === 'presentation.state');
    const outputs = sent.map(({ type, payload }): Output => {
      const key = `${type} ${payload.id}`;
      const difference = differenceOf(last.get(key) ?? {}, payload);
      last.set(key, payload);
      return [type, difference];
    });
    steps.push([input, ...outputs]);
  }
  return steps;
}

function enter(host: ThinHost, input: Input): unknown {
  if (input[0] === 'call') {
    const [, name, ...args] = input;
    return (host.tabs[name] as (...args: unknown[]) => unknown)(...args);
  }
  if (input[0] === 'page') return host.pageEvent(input[1], input[2], input[3] as never);
  if (input[0] === 'show') return host.show(input[1]);
  return input[0] === 'agent starts' ? host.operating.add(input[1]) : host.operating.delete(input[1]);
}

function differenceOf(before: Record<string, unknown>, after: Record<string, unknown>): Record<string, unknown> {
  const fields = new Set([...Object.keys(before), ...Object.keys(after)]);
  const changed = [...fields].filter((field) => JSON.stringify(before[field]) !== JSON.stringify(after[field]));
  return Object.fromEntries(changed.map((field) => [field, after[field] ?? null]));
}
