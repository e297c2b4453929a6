/*
 * Writes observed elements as a flat text with one line for each: index mark, tag, facts, then a
 * label. The lines come from a generator and are joined by `textOfLines`.
 */
import { indexMark, quotedFact, textOfLines } from './text-lines.js';
import type { ObservedElement } from './types.js';

function factsOf(element: ObservedElement): string[] {
  const { attributes, capabilities, pagination, source } = element;
  const quoted = (name: string, value: string | undefined) => (value ? quotedFact(name, value) : '');
  // Facts that don't apply are empty strings here, and the filter at the end drops them so that no
  // double spaces arise.
  return [
    quoted('role', element.role),
    quoted('type', element.type),
    quoted('name', attributes?.name),
    quoted('placeholder', attributes?.placeholder),
    capabilities?.scrollable ? 'scrollable' : '',
    quoted('pagination', pagination?.kind),
    source === 'snapshot' ? 'snapshot' : '',
    source === 'target-session' ? 'target' : '',
    quoted('frame', element.frameId),
    element.disabled ? 'disabled' : '',
    element.readonly ? 'readonly' : '',
  ].filter(Boolean);
}

function elementLine(element: ObservedElement): string {
  const start = [`${indexMark(element)}<${element.tag}`, ...factsOf(element)].join(' ');
  // Without text or a selector, as for an unlabelled element from `buildDomDocumentElements`, the
  // document's URL stands in.
  return `${start}>${element.text || element.selector || element.documentUrl || ''}`;
}

function* linesOf(elements: ObservedElement[]): Generator<string> {
  for (const element of elements) yield elementLine(element);
}

/** The elements one per line, without the tree that they stand in. */
export function formatElementsText(elements: ObservedElement[] = []): string {
  return textOfLines(linesOf(elements));
}
