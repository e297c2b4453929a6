/*
 * Measures how long building a snapshot state takes beside the browser's own capture of the same
 * page, and how much heap the state adds. The exported function starts one browser, runs a
 * measurement whose result is dropped, then measures three page sizes in rising order and reports
 * a line for each. A measurement fills a blank page, repeats capture and build on it and keeps the
 * medians. The last capture goes on as JSON text to the memory measurement, which parses a copy of
 * its own.
 */
import { snapshotCaptureParams } from '../../../src/browser-runtime/dom/capture.js';
import { buildEnhancedSnapshotState } from '../../../src/browser-runtime/dom/snapshot-service.js';
import type { SnapshotCapture } from '../../../src/browser-runtime/dom/types.js';
import { Chromium } from './chromium.js';

/**
 * An odd count gives the median a real middle value: of 7 sorted times, index 3.
 */
const RUNS = 7;
const UNLIMITED = { maxElements: Number.MAX_SAFE_INTEGER };

/** A shop's list under a sticky bar and a sheet, 18 nodes for each product. */
function fillPage(nodeCount: number): void {
  // The function's source text is evaluated inside the page, so it can use only its parameter and
  // the page's globals; a constant of this module would be undefined there.
  const style = document.createElement('style');
  style.textContent = `
    .bar { position: sticky; top: 0; background: white } .sheet { position: fixed; inset: 60% 0 0 0; background: white }
    .product { position: relative; display: flex; padding: 8px } .price { color: green } .add { cursor: pointer }`;
  // Array.from drops the fraction of the length: 1,000 / 18 is 55.6 and gives 55 products. The
  // report therefore names the node count of the built state, not the one asked for.
  const products = Array.from(
    { length: nodeCount / 18 },
    (_, at) => `<li class="product card" id="product-${at}" data-sku="${at * 7}"><div class="picture"><a
      href="/product/${at}?from=list" title="Product ${at}"><img alt="Product ${at}" width="40" height="40"></a></div><div
      class="about"><h3>Product ${at}</h3><p>It does what product ${at} has to do.</p><span class="price">${at}.95</span
      ></div><form><label>Count <input type="number" name="count" value="1"></label><button class="add" type="button"
      ><span>Add</span></button></form></li>`,
  );
  document.head.append(style);
  document.body.innerHTML = `<div class="bar"><a href="/">Home</a></div><ul>${products.join('')}</ul>
    <div class="sheet"><button>Accept</button></div>`;
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

/** Heap that the state takes beside its capture, as a multiple of what the capture takes. */
function memoryRatio(captureText: string): number {
  const heap = () => {
    // Node has this function only when started with --expose-gc. Without it the call is skipped,
    // and garbage counts in the readings.
    globalThis.gc?.();
    return process.memoryUsage().heapUsed;
  };
  const held: unknown[] = [];
  const sizes = [heap()];
  // Parsed between two readings, so that the difference is the capture's own size. Readings of
  // 100, 140 and 200 MB would give (200 - 140) / (140 - 100) = 1.5.
  const capture = JSON.parse(captureText) as SnapshotCapture;
  held.push(capture);
  sizes.push(heap());
  held.push(buildEnhancedSnapshotState(capture, UNLIMITED));
  sizes.push(heap());
  // Reading what is held keeps it from being collected before.
  return held.length && (sizes[2]! - sizes[1]!) / (sizes[1]! - sizes[0]!);
}

async function measure(browser: Chromium, nodeCount: number) {
  const sessionId = await browser.open('about:blank');
  await browser.evaluate(sessionId, `(${fillPage})(${nodeCount})`);
  const captureTimes: number[] = [];
  const buildTimes: number[] = [];
  let nodes = 0;
  let captureText = '';
  for (let run = 0; run < RUNS; run++) {
    const asked = performance.now();
    const capture = await browser.send('DOMSnapshot.captureSnapshot', snapshotCaptureParams(), sessionId);
    // The answer's arrival, before it is parsed.
    captureTimes.push(browser.lastAnswerAt - asked);
    const start = performance.now();
    const state = buildEnhancedSnapshotState(capture as SnapshotCapture, UNLIMITED);
    buildTimes.push(performance.now() - start);
    nodes = state.stats.nodeCount;
    // Stands outside both timed spans, so its cost enters neither median.
    captureText = JSON.stringify(capture);
  }
  return { nodes, capture: median(captureTimes), build: median(buildTimes), memory: memoryRatio(captureText) };
}

export async function run(report: (line: string) => void): Promise<void> {
  const browser = await Chromium.start();
  try {
    await measure(browser, 10_000); // Both sides run faster once they are warm, as they are in the shell.
    let smaller: { nodes: number; build: number } | undefined;
    for (const nodeCount of [1_000, 10_000, 100_000]) {
      const { nodes, capture, build, memory } = await measure(browser, nodeCount);
      const times = `${build.toFixed(0)} ms / ${capture.toFixed(0)} ms`;
      // Growth of time divided by growth of nodes: 5 ms for 1,000 nodes and 60 ms for 10,000 give
      // 12 / 10 = 1.2. A value near 1 means linear time; the first size has nothing to compare
      // with and reports 1.
      const growth = smaller ? build / smaller.build / (nodes / smaller.nodes) : 1;
      report(
        `snapshot of ${nodes} nodes: state and texts take ${(build / capture).toFixed(2)} of the capture's time ` +
          `(${times}), ${memory.toFixed(1)} times its memory; time per node ${growth.toFixed(2)} of the smaller page's`,
      );
      smaller = { nodes, build };
    }
  } finally {
    await browser.close();
  }
}
