/*
 * Searches a tab's text and lists elements by selector, giving the agent a readable text next to
 * the numbers. An operation checks the tab, brings the parameters within their bounds, builds a
 * script from a page function and evaluates it under two time limits. The answer goes through a
 * formatter, while an error from the page is handed on in a field of its own. Values that are
 * missing or of the wrong kind get defaults rather than being refused.
 */
import { callText } from '../../base/page-script.js';
import { textOf } from '../../base/text.js';
import { isRecord, within } from '../../base/values.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import {
  type FindOptions,
  findPageElements,
  type PageFindResult,
  type PageSearchResult,
  type SearchOptions,
  searchPageText,
} from './page-queries.page.js';

type Params = Record<string, unknown>;

/**
 * The standard stands in for a value that is no number; the other two are the bounds for one that
 * is.
 */
const CONTEXT = { standard: 150, least: 0, most: 2000 };
const MATCHES = { standard: 25, least: 1, most: 500 };
const ELEMENTS = { standard: 50, least: 1, most: 500 };
/**
 * Applies to the formatted lines only. The page has already cut an element's text at 300
 * characters.
 */
const LONGEST_SHOWN_TEXT = 120;
/** Some expressions would search a text for years, and the page would hang as long. */
const QUERY_LIMIT_MS = 5000;
/** A page that answers nothing for so long hangs. */
const ANSWER_LIMIT_MS = 20_000;

/**
 * The ?? keeps a contextChars of 0, which is a valid wish, while || turns an empty scope into
 * null, which makes the search cover the whole body.
 */
export function searchPageExpression(options: Partial<SearchOptions>): string {
  const { pattern, regex, caseSensitive, contextChars, cssScope, maxResults } = options;
  return callText(searchPageText, {
    pattern: textOf(pattern),
    regex: Boolean(regex),
    caseSensitive: Boolean(caseSensitive),
    contextChars: contextChars ?? CONTEXT.standard,
    cssScope: cssScope || null,
    maxResults: maxResults ?? MATCHES.standard,
  });
}

export function findElementsExpression(options: Partial<FindOptions>): string {
  const { selector, attributes, maxResults, includeText } = options;
  return callText(findPageElements, {
    selector: textOf(selector),
    attributes: attributes ?? [],
    maxResults: maxResults ?? ELEMENTS.standard,
    includeText: Boolean(includeText),
  });
}

/** Any number within the bounds; the fallback stands as it is for what is none. */
export function coerceLimitedInteger(value: unknown, fallback: number, min: number, max: number): number {
  // With a fallback of 25 and bounds of 1 and 500, "7.9" gives 7, 9999 gives 500 and undefined
  // gives 25. An empty string is 0 to Number, so it ends at the lower bound and not at the
  // fallback.
  const number = Number(value);
  return Number.isFinite(number) ? within(min, max, Math.trunc(number)) : fallback;
}

/**
 * Takes unknown data because the evaluation may yield no object at all, which is then reported as
 * it came.
 */
export function formatSearchPageResults(data: unknown, pattern: unknown): string {
  if (!isRecord(data)) return `search_page returned unexpected result: ${textOf(data)}`;
  const { matches = [], total = 0, has_more } = data as Partial<PageSearchResult>;
  // A search that failed has a total of 0 too and gets this line; the operation's separate error
  // field tells the two apart.
  if (!total) return `No matches found for "${pattern}" on page.`;
  const lines = [`Found ${total} ${total === 1 ? 'match' : 'matches'} for "${pattern}" on page:`, ''];
  for (const [at, { context, element_path: path }] of matches.entries()) {
    // Matches are numbered from 1 here, whereas elements below keep their index from 0. An empty
    // path leaves out the brackets.
    lines.push(`[${at + 1}] ${context}${path && ` (in ${path})`}`);
  }
  if (has_more) {
    lines.push('', `... showing ${matches.length} of ${total} total matches. Increase max_results to see more.`);
  }
  return lines.join('\n');
}

export function formatFindElementsResults(data: unknown, selector: unknown): string {
  if (!isRecord(data)) return `find_elements returned unexpected result: ${textOf(data)}`;
  const { elements = [], total = 0, showing } = data as Partial<PageFindResult>;
  if (!total) return `No elements found matching "${selector}".`;
  const lines = [`Found ${total} ${total === 1 ? 'element' : 'elements'} matching "${selector}":`, ''];
  // The defaults let a line be written even for an entry that lacks some of its fields.
  for (const { index = 0, tag = '?', text, attrs = {}, children_count = 0 } of elements) {
    // Line ends within the text would break the list of one line for each element, so they become
    // blanks before the length is measured.
    const words = (text ?? '').replace(/\s+/g, ' ').trim();
    const shown = words.length > LONGEST_SHOWN_TEXT ? `${words.slice(0, LONGEST_SHOWN_TEXT)}...` : words;
    const values = Object.entries(attrs).map(([name, value]) => `${name}="${value}"`);
    lines.push(
      [
        `[${index}] <${tag}>`,
        ...(shown ? [`"${shown}"`] : []),
        ...(values.length ? [`{${values.join(', ')}}`] : []),
        `(${children_count} children)`,
      ].join(' '),
    );
  }
  // When showing is missing or 0, the length of the list is used. With 50 listed of 80, the note
  // is added.
  const count = showing || elements.length;
  if (count < total) lines.push('', `Showing ${count} of ${total} total elements. Increase max_results to see more.`);
  return lines.join('\n');
}

export const pageQueryOperations = {
  /** Finds words on the tab's page without a look at the whole of it. */
  async searchPage(id: string, params: Params = {}) {
    // The tab is prepared and the decision token checked before anything is sent, so a refused
    // call never runs a script in the page.
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'searchPage');
    // Not awaited: it stands before the search, and a page that hangs answers neither.
    entry.client.send('Runtime.enable').catch(() => {});
    const { pattern } = params;
    // The spelling with underscores is looked at first, and the other one only when that is null
    // or undefined.
    const contextChars = countFrom(params.context_chars ?? params.contextChars, CONTEXT);
    const maxResults = countFrom(params.max_results ?? params.maxResults, MATCHES);
    const expression = searchPageExpression({
      pattern: textOf(pattern),
      regex: params.regex === true,
      caseSensitive: (params.case_sensitive ?? params.caseSensitive) === true,
      contextChars,
      cssScope: firstText(params.css_scope, params.cssScope),
      maxResults,
    });
    const data = (await evaluate(entry, expression)) as PageSearchResult;
    // The pattern is handed over as the caller gave it, not in the converted form that went into
    // the script.
    const formatted = formatSearchPageResults(data, pattern);
    return { pattern, contextChars, maxResults, total: data?.total ?? 0, formatted, ...errorOf(data) };
  },

  /** Lists what a CSS selector matches on the tab's page. */
  async findElements(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'findElements');
    // Attributes that are no array count as none. Text is included unless the caller says exactly
    // false, the opposite of the search's switches, which need an exact true.
    const { selector, attributes } = params;
    const maxResults = countFrom(params.max_results ?? params.maxResults, ELEMENTS);
    const expression = findElementsExpression({
      selector: textOf(selector),
      attributes: Array.isArray(attributes) ? attributes.map(textOf) : [],
      maxResults,
      includeText: (params.include_text ?? params.includeText) !== false,
    });
    // The cast checks nothing: the value may be undefined, which is why the total below is read
    // with a fallback.
    const data = (await evaluate(entry, expression)) as PageFindResult;
    const formatted = formatFindElementsResults(data, selector);
    return { selector, attributes, maxResults, total: data?.total ?? 0, formatted, ...errorOf(data) };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type PageQueryOperations = typeof pageQueryOperations;

/**
 * The timeout in the request makes the browser stop the script, while the longer limit given to
 * send covers a page that doesn't answer at all. The longer one has to exceed the shorter, or the
 * stop would never be seen as such.
 */
async function evaluate({ client }: WorkbenchEntry, expression: string): Promise<unknown> {
  const request = { expression, returnByValue: true, awaitPromise: true, timeout: QUERY_LIMIT_MS };
  // The elapsed time is the only sign that the script was stopped by its limit, so the clock
  // starts right before the call.
  const start = performance.now();
  try {
    return (await client.send('Runtime.evaluate', request, undefined, ANSWER_LIMIT_MS)).result?.value;
  } catch (error) {
    // Chromium doesn't say that it was the limit.
    const hangs = (error as { code?: unknown })?.code === 'CDP_COMMAND_TIMEOUT';
    // An error after 200 ms has another cause and is thrown on. One after 5100 ms counts as the
    // limit, unless its code says that the command got no answer.
    if (hangs || performance.now() - start < QUERY_LIMIT_MS) throw error;
    // Has the shape of a failure reported by the page itself, so the formatters and errorOf need
    // no special case for it.
    return { error: `The page was searched for ${QUERY_LIMIT_MS / 1000} seconds without an end`, total: 0 };
  }
}

/**
 * All three sets of bounds have the shape of CONTEXT, so its type serves for each of them.
 */
function countFrom(value: unknown, { standard, least, most }: typeof CONTEXT): number {
  return coerceLimitedInteger(value, standard, least, most);
}

/** Without it the agent would take a mistake in its selector for an empty page. */
function errorOf(data: { error?: string } | null | undefined): { error?: string } {
  return data?.error ? { error: data.error } : {};
}
