import { callText } from '../../base/page-script.js';
import { collectPageElements, type PageFacts, publishElements, readPageFacts } from './collector.page.js';

const DEFAULT_ELEMENTS = 300;

/** The script that lists a page's elements. Any limit but a positive one is none. */
export function buildObserveExpression(
  options: { maxElements?: unknown; publishSelectorMap?: boolean | undefined } = {},
): string {
  const { maxElements = DEFAULT_ELEMENTS, publishSelectorMap = true } = options;
  const limit = Number(maxElements) > 0 ? Number(maxElements) : Number.MAX_SAFE_INTEGER;
  return callText(collectPageElements, limit, readPageFacts, publishSelectorMap === false ? null : publishElements);
}

/** The script that tells of a page without looking at its elements. */
export function buildPageMetadataExpression(): string {
  const read = (readFacts: () => PageFacts) => ({ ...readFacts(), elements: [], text: '' });
  return callText(read, readPageFacts);
}
