/*
 * Measures how the time of the DOM text, merge and pagination code grows with the size of the
 * page. Each piece of work runs on an input of 12,000 and on one ten times as big, and a line with
 * the time and the ratio goes to the caller's report function. A ratio near 10 means that time
 * grows in step with size, while one near 100 would mean quadratic growth. Nothing is asserted, so
 * the numbers have to be read.
 */
import { atOnce } from '../../../src/base/turns.js';
import {
  compactDomText,
  enhancedDomText,
  serializedBackendNodeLineIndexes,
} from '../../../src/browser-runtime/dom/dom-text.js';
import { formatElementsText } from '../../../src/browser-runtime/dom/element-lines.js';
import { mergeObservedElements } from '../../../src/browser-runtime/dom/merge-elements.js';
import { detectPagination } from '../../../src/browser-runtime/dom/pagination.js';
import type { SnapshotDocumentRoot } from '../../../src/browser-runtime/dom/types.js';
import { documentOf, node, observed, text } from './tree.js';

/** Rows of a list: each has a box, a link, a button, and their words. */
function list(nodeCount: number): SnapshotDocumentRoot {
  const rows = Array.from({ length: nodeCount / 6 }, (_, row) => {
    // Rows are ten apart so that their ids can't clash: row 0 has 1 to 4, row 3 has 31 to 34.
    const index = 10 * row;
    const link = { href: `/item/${row}`, title: `Item ${row} of a long list`, class: 'link', id: `item-${row}` };
    return node('li', { backendNodeId: index + 1, text: `Item ${row}` }, [
      node('div', { backendNodeId: index + 2 }, [
        node('a', { index: index + 3, attributes: link, text: `Item ${row}` }, [text(`Item ${row}`)]),
        node('button', { index: index + 4, attributes: { type: 'submit', 'aria-label': 'Buy' }, text: 'Buy' }),
      ]),
    ]);
  });
  return documentOf([node('body', {}, rows)], 'https://shop.example/');
}

const elements = (count: number) =>
  Array.from({ length: count }, (_, at) =>
    observed(at + 1, 'a', {
      backendNodeId: at + 1,
      text: `Item ${at}`,
      attributes: { href: `/item/${at}`, class: 'link' },
    }),
  );

/** The best of some runs, in ms. */
function time(run: () => void): number {
  // Other work on the machine can only add time, and early runs are slowed by compilation, so the
  // minimum is steadier than a mean.
  let best = Number.POSITIVE_INFINITY;
  for (let turn = 0; turn < 7; turn++) {
    const start = performance.now();
    run();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

export function run(report: (line: string) => void): void {
  const compare = <Input>(name: string, make: (count: number) => Input, work: (input: Input) => void) => {
    // Both inputs are made before the clock starts and are shared by all seven runs, so building
    // them is not measured. Work that writes to its input meets its own marks from the second run
    // on.
    const [small, big] = [make(12_000), make(120_000)];
    const [quick, slow] = [time(() => work(small)), time(() => work(big))];
    report(`${name}: ${slow.toFixed(0)} ms for 120,000, ${(slow / quick).toFixed(1)} times the time of 12,000`);
  };
  // Made anew for each run, so that no counts carry over.
  const stats = () => ({ serializedNodeCount: 0, compactSerializedNodeCount: 0 });
  compare('enhanced text of nodes', list, (root) => atOnce(enhancedDomText(root, stats())));
  compare('compact text of nodes', list, (root) => atOnce(compactDomText(root, stats())));
  compare('line numbers of nodes', list, (root) => serializedBackendNodeLineIndexes(root, { format: 'compact' }));
  // Merging a list with itself makes every element of the second list a duplicate. The cap equals
  // the length, so it cuts nothing off.
  compare('merge of elements', elements, (all) => mergeObservedElements(all, all, all.length));
  compare('pagination of elements', elements, (all) => detectPagination(all));
  compare('flat lines of elements', elements, (all) => formatElementsText(all));
}
