import type { ProtocolSession } from '../protocol/connection.js';

/** What a frame of the host page tells of its requests by; resolves with the object id. */
export async function findViewEvents(session: ProtocolSession): Promise<string> {
  const { result } = await session.send('Runtime.evaluate', {
    expression: "document.createElement('controlledframe').request",
  });
  const { privateProperties = [] } = await session.send('Runtime.getProperties', {
    objectId: result.objectId!,
    ownProperties: true,
  });
  return privateProperties.find(({ name }) => name === '#webRequest')!.value!.objectId!;
}

/**
 * Chromium tells of requests, but wants a listener's answer before it returns. Its own scripts could wait: a mark on the
 * listener says whether they do. They keep the table of listeners in a closure, which only the protocol can reach. Resolves
 * with the table's object id; rejects in a Chromium that has no such table.
 */
export async function findListeners(session: ProtocolSession, events: string): Promise<string> {
  const properties = (objectId: string) => session.send('Runtime.getProperties', { objectId, ownProperties: true });
  const call = async (objectId: string, functionDeclaration: string, ...args: string[]) => {
    const list = args.map((argument) => ({ objectId: argument }));
    const { result } = await session.send('Runtime.callFunctionOn', { objectId, functionDeclaration, arguments: list });
    return result.objectId!;
  };
  const inClosure = async (functionId: string, wanted: string): Promise<string> => {
    const { internalProperties = [] } = await properties(functionId);
    const scopes = internalProperties.find(({ name }) => name === '[[Scopes]]')!.value!.objectId!;
    for (const { value } of (await properties(scopes)).result) {
      if (!value?.objectId || value.description === 'Global') continue;
      const found = (await properties(value.objectId)).result.find(({ name }) => name === wanted);
      if (found) return found.value!.objectId!;
    }
    throw new Error(`Chromium has no ${wanted}`);
  };

  const add = await call(events, 'function () { return this.onBeforeRequest.addListener; }');
  const innerAdd = await call(
    await inClosure(add, 'getPrivateImpl'),
    'function (events) { return this(events.onBeforeRequest).addListenerContextDispatch_; }',
    events,
  );
  return inClosure(innerAdd, 'trackedListeners');
}
