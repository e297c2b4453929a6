/*
 * Opens an address in a controlled frame of a separate headless Chromium, to time its load or run
 * scripts in it. `openBare` starts the server first, then the browser, which needs its port, and
 * then the host, which needs the browser's connection. The host page creates frames by running the
 * text of `openFrame`, and `targetSession` finds the session of one that stays. Whoever opens this
 * has to call `close`, which ends the browser and server and removes the profile.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { callText } from '../../src/base/page-script.js';
import { Host } from '../../src/engine/chromium/host/host.js';
import { startHostServer } from '../../src/engine/chromium/host/host-server.js';
import type { Connection, ProtocolSession } from '../../src/engine/chromium/protocol/connection.js';
import { findChromium, startChromium } from '../../src/engine/chromium/start/browser-process.js';

/** A session on the first target that is wanted. */
export async function targetSession(
  connection: Connection,
  isWanted: (target: { type: string; url: string }) => boolean,
): Promise<ProtocolSession> {
  const { root } = connection;
  // Asks again until a target fits, without a limit, so one must be sure to come.
  for (;;) {
    // The empty filter entry lets targets of every type through, also those that are left out by
    // default.
    const { targetInfos } = await root.send('Target.getTargets', { filter: [{}] });
    const target = targetInfos.find(isWanted);
    if (!target) continue;
    const { sessionId } = await root.send('Target.attachToTarget', { targetId: target.targetId, flatten: true });
    return connection.session(sessionId);
  }
}

/** A plain frame in a host page of its own Chromium, where nobody follows what it does. */
export async function openBare(url: string) {
  const profile = mkdtempSync(join(tmpdir(), 'quor-bare-'));
  const server = await startHostServer();
  const chromium = await startChromium(findChromium(process.env), {
    userData: profile,
    headless: true,
    hostPort: server.port,
    switches: ['--no-startup-window'],
  });
  const host = await Host.open(chromium.connection, false);
  const evaluate = async (session: ProtocolSession, expression: string): Promise<number> => {
    // `openFrame` gives a promise, so its milliseconds arrive only because the promise is awaited.
    const { result } = await session.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    return result.value;
  };
  const stay = async () => {
    await evaluate(host.session, callText(openFrame, url, 'bare', false));
    return targetSession(chromium.connection, ({ type }) => type === 'webview');
  };
  return {
    /** How long a frame takes from its creation to its load event. */
    frame: (partition = 'bare') => evaluate(host.session, callText(openFrame, url, partition, true)),
    /** The session of a frame that stays. */
    stay,
    /** Evaluates in a frame that stays. */
    inFrame: async () => {
      const session = await stay();
      return (expression: string) => evaluate(session, expression);
    },
    close: async () => {
      chromium.connection.root.post('Browser.close');
      // The browser uses the profile until it has ended, so the folder goes afterwards.
      await chromium.ended;
      server.close();
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/**
 * Runs in the host page from its text, so it may use only its parameters and what the page has.
 */
function openFrame(url: string, partition: string, remove: boolean): Promise<number> {
  return new Promise((resolve) => {
    const started = performance.now();
    const frame = document.createElement('controlledframe') as HTMLElement & { partition: string; src: string };
    // The partition is set before the address, as it is fixed once the frame has navigated.
    frame.partition = partition;
    frame.style.cssText = 'left:0;top:0;width:800px;height:600px';
    frame.src = url;
    frame.addEventListener('loadstop', () => {
      resolve(performance.now() - started);
      if (remove) frame.remove();
    });
    document.documentElement.append(frame);
  });
}
