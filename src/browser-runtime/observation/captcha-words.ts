import { textOf } from '../../base/text.js';
import type { ObservedElement } from '../dom/index.js';
import type { CaptchaMatch } from '../workbench-entry.js';

const MOST_ELEMENTS = 500;
const READ_OF_TEXT = 240;
/** Units. Pages that only test for a person say little else. */
const LONGEST_WALL = 1000;

type Pattern = readonly [name: string, kind: CaptchaMatch['kind'], expression: RegExp];

/** Their tests stand in frames of their own. Elsewhere, their names are only mentioned. */
const SERVICES: readonly Pattern[] = [
  ['recaptcha', 'behavioral', /recaptcha/i],
  ['hcaptcha', 'behavioral', /hcaptcha/i],
  ['turnstile', 'behavioral', /turnstile|challenges\.cloudflare\.com/i],
];

const TASKS: readonly Pattern[] = [
  [
    'human-verification',
    'behavioral',
    /verify you are human|human verification|are you a human|security check|checking your browser|人机验证|人機驗證/i,
  ],
  ['geetest', 'behavioral', /geetest|滑块验证|拖动滑块|拖拽滑块/i],
];

const CODES: readonly Pattern[] = [
  ['captcha', 'transcribable', /\bcaptcha\b/i],
  ['verification-code', 'transcribable', /验证码|驗證碼|图形验证|圖形驗證|安全验证|安全驗證/],
];

const PASSED = [
  /(?:验证|驗證|校验|校驗)(?:已经|已經|已)?(?:通过|通過|成功|完成)(?!后|後|才|即可|会|會|将|將)/,
  /\b(?:verification|captcha|challenge)\s+(?:passed|completed?|successful|succeeded)\b/i,
  /\bsuccessfully\s+verified\b|\byou(?:'re| are)\s+verified\b/i,
];

/** What an observation has seen of the page. */
export interface SeenPage {
  url?: unknown;
  title?: unknown;
  pageText?: unknown;
  documentRevision?: unknown;
  document_revision?: unknown;
}

export function saysPassed({ pageText }: SeenPage): boolean {
  return PASSED.some((phrase) => phrase.test(compact(pageText)));
}

/** What tests for a person. What only a person can do comes first: a text that speaks of both is of that kind. */
export function findMatches(
  page: SeenPage,
  elements: readonly ObservedElement[],
  read: (element: ObservedElement) => string,
): CaptchaMatch[] {
  const matchOf = (source: CaptchaMatch['source'], value: unknown, patterns: readonly Pattern[]): CaptchaMatch[] => {
    const text = compact(value);
    const found = text && patterns.find(([, , expression]) => expression.test(text));
    return found ? [{ source, pattern: found[0], kind: found[1], text }] : [];
  };
  const pageUrl = textOf(page.url);
  const inPage = [...(elements.length ? [] : SERVICES), ...TASKS, ...CODES];
  const isWall = textOf(page.pageText).length <= LONGEST_WALL;
  return [
    ...(isWall ? matchOf('url', pageUrl, inPage) : []),
    ...(isWall ? matchOf('title', page.title, inPage) : []),
    ...(isWall ? matchOf('pageText', page.pageText, inPage) : []),
    ...elements.slice(0, MOST_ELEMENTS).flatMap((element) => {
      if (leadsAway(element) || isTicked(element)) return [];
      // The page's own address says nothing of what is on it.
      const isOwn = !element.documentUrl || element.documentUrl === pageUrl;
      const service = isOwn ? [] : SERVICES.filter(([, , expression]) => isTestOf(expression, element.documentUrl!));
      const tasks = element.capabilities?.typeable ? [] : [...service, ...TASKS];
      const text = read(isOwn ? { ...element, documentUrl: '' } : element);
      const { index, tag } = element;
      return matchOf('element', text, [...tasks, ...CODES]).map((match) => ({ ...match, index, tag: tag || '' }));
    }),
  ];
}

/** Some frames only watch how the page is used, and say so in their address. */
function isTestOf(service: RegExp, frameUrl: string): boolean {
  return service.test(frameUrl) && !/invisible/i.test(frameUrl);
}

function leadsAway({ tag, attributes }: ObservedElement): boolean {
  return tag === 'a' && /^(?!#|javascript:)./i.test(attributes?.href ?? '');
}

function isTicked({ attributes }: ObservedElement): boolean {
  return attributes?.['aria-checked'] === 'true' || attributes?.checked === 'true';
}

function compact(value: unknown): string {
  return textOf(value).replace(/\s+/g, ' ').trim().slice(0, READ_OF_TEXT);
}
