/*
 * Measures what watching pages costs the shell and reports one line for each of three runs; limits
 * are printed, not enforced. The first run feeds events straight to a fake page's debugger. The
 * others use a real engine and a site in a child process: one compares a watched tab with a tab
 * that merely has the protocol domains on, the other lets two pages misbehave while a third is
 * asked for answers. The comparison comes before the attack, whose scripts are not waited for and
 * could still be running afterwards.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { enablePageDomains } from '../../../src/browser-runtime/cdp/domains.js';
import { BrowserRuntimeEventBus } from '../../../src/browser-runtime/events/event-bus.js';
import { median } from '../../bench/median.js';
import { longestStall } from '../../shell/stall.js';
import { type Agent, startAgent } from '../agent.js';
import { startTabs } from '../fake-tabs.js';

const ROUNDS = 3;
const ATTACK_MS = 30_000;
/** At most 100 at once, or Chromium refuses some. */
const send = (count: number) => `(async () => {
  for (let sent = 0; sent < ${count}; sent += 100) {
    await Promise.all(Array.from({ length: 100 }, (_, at) => fetch('/data/' + (sent + at)).then((got) => got.text())));
  }
})()`;

export async function run(report: (line: string) => void): Promise<void> {
  await storm(report);
  // Its processor time must not count as the shell's.
  const site = fork(fileURLToPath(new URL('../../engine/counting-site.js', import.meta.url)));
  // The child sends its port as its first message. The listener is added in the same turn as the
  // fork, so the message can't come too early.
  const [port] = (await once(site, 'message')) as [number];
  const agent = await startAgent();
  await compare(agent, `http://a.localhost:${port}/`, report);
  await attack(agent, port, report);
  await agent.stop();
  site.kill();
}

/** More than a browser can tell in one go, so that its own pace doesn't matter. */
async function storm(report: (line: string) => void): Promise<void> {
  const tabs = startTabs();
  const { client, watchdog } = tabs.open('storm');
  await client.attach();
  const channel = tabs.pages.get('storm')!.debugger;
  // Makes sure that the class's own emit is what runs, so that publishing counts in the time.
  tabs.runtime.eventBus.emit = BrowserRuntimeEventBus.prototype.emit;
  const started = performance.now();
  // There is no await in the loop, so promise callbacks have to wait until the time is taken: this
  // measures the synchronous handling. No request is ever finished, so the sizes reported below
  // show how many open ones are kept.
  for (let at = 0; at < 20_000; at += 1) {
    const [requestId, url] = [String(at), `https://site/data/${at}`];
    channel.say('Network.requestWillBeSent', { requestId, type: 'Fetch', request: { url, method: 'GET' } });
    channel.say('Network.responseReceived', { requestId, type: 'Fetch', response: { url, headers: {} } });
  }
  const took = performance.now() - started;
  const { pendingRequests, harEntries } = watchdog;
  report(
    `20,000 requests told in one go: ${took.toFixed(0)} ms, of which ${pendingRequests.size} are kept as pending ` +
      `and ${harEntries.size} for the log`,
  );
}

/** Timers of a hidden page hardly run. */
const NEXT_TURN = `new Promise((next) => {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = next;
  port2.postMessage(0);
})`;
/**
 * Unlike send, this doesn't wait for the answers. It yields for one turn after each hundred, and
 * the catch keeps refused requests from becoming unhandled rejections.
 */
const FLOOD = `(async () => {
  for (let sent = 0; sent < 20000; sent += 100) {
    for (let at = 0; at < 100; at += 1) fetch('/data/' + (sent + at)).catch(() => {});
    await ${NEXT_TURN};
  }
})()`;
/**
 * Asks for devices and permissions once, then starts a download, opens a window and shows a dialog
 * in each of 500 rounds. A confirm halts the script until it is answered, so the pace depends on
 * how soon dialogs are closed.
 */
const ATTACK = `(async () => {
  const asked = [{ audio: true }, { video: true }].map((wanted) => navigator.mediaDevices.getUserMedia(wanted));
  asked.push(Notification.requestPermission(), navigator.clipboard.readText(), navigator.requestMIDIAccess());
  Promise.allSettled(asked);
  navigator.geolocation.getCurrentPosition(() => {}, () => {});
  for (let time = 0; time < 500; time += 1) {
    Object.assign(document.createElement('a'), { href: 'data:,' + time, download: 'file' }).click();
    window.open('/popup/' + time);
    await ${NEXT_TURN};
    confirm(time);
  }
})()`;

/** How long the shell keeps others waiting meanwhile, and what it still holds afterwards. */
async function attack(agent: Agent, port: number, report: (line: string) => void): Promise<void> {
  for (const id of ['flood', 'attack', 'beside']) {
    await agent.run('newTab', id, { url: `http://${id}.localhost:${port}/` });
    await agent.run('settle', id);
    // Which goes with the profile.
    agent.runtime.workbenches.get(id)!.downloadsPath = join(agent.engine.userData, 'downloads');
  }
  const counts = { 'network.request.started': 0, 'dialog.opened': 0, 'popup.requested': 0, 'download.started': 0 };
  for (const type of Object.keys(counts) as (keyof typeof counts)[]) {
    agent.runtime.eventBus.on(type, () => {
      counts[type] += 1;
    });
  }
  // The gc function exists if Node was started with --expose-gc. Without it the figure includes
  // garbage that has not been collected yet.
  const memory = () => {
    globalThis.gc?.();
    return process.memoryUsage().heapUsed / 1e6;
  };
  const before = memory();
  const answers: number[] = [];
  const stall = await longestStall(async () => {
    // Neither is waited for: a page may be at it for as long as it likes.
    for (const [id, script] of Object.entries({ flood: FLOOD, attack: ATTACK })) {
      agent.host
        .livePage(id)!
        .executeJavaScript(script, true)
        .catch(() => {});
    }
    // One question at a time, each asked when the one before is answered. Slow answers therefore
    // mean fewer samples, and the last may end a little after the 30 seconds.
    for (const end = performance.now() + ATTACK_MS; performance.now() < end; ) {
      const asked = performance.now();
      await agent.run('listTabs', 'beside');
      answers.push(performance.now() - asked);
    }
  });
  // Taken by position, so the order here has to match that of the keys in counts.
  const [requests, dialogs, windows, downloads] = Object.values(counts);
  report(
    `a hostile page, after ${requests} requests, ${dialogs} dialogs, ${windows} windows and ${downloads} downloads in ` +
      `${ATTACK_MS / 1000} s: longest pause of the shell ${stall.toFixed(0)} ms, slowest of ${answers.length} answers ` +
      `${Math.max(...answers).toFixed(0)} ms (at most 100), ${(memory() - before).toFixed(1)} MB more in use`,
  );
}

/** What the runtime adds to what the engine itself does for each request of a page. */
async function compare(agent: Agent, url: string, report: (line: string) => void): Promise<void> {
  for (const id of ['watched', 'unheard']) {
    await agent.run('newTab', id, { url });
    await agent.run('settle', id);
  }
  // Has to come before the attach below, as Electron's debugger refuses a second attach. From then
  // on the engine still sends the tab's events, but the runtime doesn't handle them.
  await agent.runtime.unregisterWorkbench('unheard');
  const { debugger: channel } = agent.host.livePage('unheard')!;
  channel.attach('1.3');
  await enablePageDomains({ send: (method, params) => channel.sendCommand(method, params as object) as never });
  const times: Record<string, number[]> = { watched: [], unheard: [] };
  // The first round, with a few of them, warms up.
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const id of ['watched', 'unheard']) {
      // Covers this process alone, not the pages' renderers or the forked site. The result is in
      // microseconds, hence the division by 1000.
      const before = process.cpuUsage();
      await agent.host.livePage(id)!.executeJavaScript(send(round ? 2000 : 200));
      const { user, system } = process.cpuUsage(before);
      if (round) times[id]!.push((user + system) / 1000);
    }
  }
  // The median of three rounds keeps one disturbed round from deciding. With 300 ms watched and
  // 200 ms unheard, the ratio would be 1.50.
  const [watched, unheard] = [median(times.watched!), median(times.unheard!)];
  report(
    `the shell's processor time for 2,000 requests of a page: ${watched.toFixed(0)} ms watched, ` +
      `${unheard.toFixed(0)} ms with the protocol domains on and nobody listening, ratio ${(watched / unheard).toFixed(2)} (at most 2)`,
  );
}
