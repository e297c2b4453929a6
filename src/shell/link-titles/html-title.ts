/** In UTF-16 code units. */
const TITLE_MAX_LENGTH = 240;
/** What error pages and bot walls call themselves. */
const TITLE_ERROR_RE =
  /\b(?:access denied|attention required|captcha|error|forbidden|just a moment|request blocked|too many requests)\b/i;

const HTML_ENTITIES: Record<string, string> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  '#39': "'",
  nbsp: ' ',
};

/**
 * The text of the first title element. Pages may be hostile, so each step goes through the text once: a pattern for the
 * whole element could take seconds.
 */
export function parseHtmlTitle(html: string): string {
  const opening = /<title(?=[\s/>])/i.exec(html);
  const start = opening ? html.indexOf('>', opening.index) + 1 : 0;
  if (!start) return '';
  const rest = html.slice(start);
  const end = rest.search(/<\/title[\s/>]/i);
  return end < 0 ? '' : collapseSpace(decodeHtmlEntities(rest.slice(0, end)));
}

export function collapseSpace(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Three passes, each over the result of the one before: titles are often encoded twice. */
function decodeHtmlEntities(text: string): string {
  return text
    .replace(/&(amp|lt|gt|quot|apos|#39|nbsp);/gi, (_, name: string) => HTML_ENTITIES[name.toLowerCase()] ?? '')
    .replace(/&#x([0-9a-f]+);/gi, (_, digits: string) => characterOf(Number.parseInt(digits, 16)))
    .replace(/&#(\d+);/g, (_, digits: string) => characterOf(Number.parseInt(digits, 10)));
}

function characterOf(code: number): string {
  const isCharacter = code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff);
  return isCharacter ? String.fromCodePoint(code) : ' ';
}

/** The title as it may be shown, or the empty text. */
export function usableTitle(title: string): string {
  // The cut may go through a character that is two units long.
  const cut = title.slice(0, TITLE_MAX_LENGTH).replace(/[\uD800-\uDBFF]$/, '');
  return TITLE_ERROR_RE.test(cut) ? '' : cut;
}
