/*
 * Writes the lines that stand above an observation's text and, where the viewport is known, the
 * marks for start, end and further screens around it. All of it comes from one plain record of the
 * page's condition, and nothing is read from the tab or kept between calls. Each line has its own
 * function, which answers an empty string when it has nothing to say; the empty ones are filtered
 * out before the lines are joined to both texts. The hint for a list cut at its cap is written
 * here too, but handed out separately.
 */
import type { Lines } from '../../base/long-texts.js';
import type { AccessibilitySummary, EnhancedSnapshotStats } from '../dom/index.js';
import type { DownloadRecord } from '../watchdogs/watchdog-types.js';
import type { AnsweredDialog } from '../workbench-entry.js';
import type { PageViewport } from './collector.page.js';

/** What the lines above an observation's text are written from. */
export interface PageCondition {
  viewport?: Partial<PageViewport> | undefined;
  readyState?: string | undefined;
  /**
   * An empty validatedUrl means that no address is known.
   */
  navigationFailure?: { networkErrorCode?: number; errorDescription: string; validatedUrl: string } | undefined;
  pendingRequestCount: number;
  /**
   * May be missing when no snapshot was made; each count then reads as 0.
   */
  stats?: Partial<EnhancedSnapshotStats> | null;
  elementCount: number;
  dialogs?: readonly AnsweredDialog[] | undefined;
  /** What the tab has got in place of a page. */
  download?: DownloadRecord | undefined;
  accessibility?: Pick<AccessibilitySummary, 'byBackendNodeId'> | null;
}

/** A page with fewer elements has not got its content yet. */
const FEWEST_ELEMENTS = 10;
/** Screens below, from which on it is worth scrolling. */
const WORTH_SCROLLING = 0.2;

/** Puts an observation's texts behind what the agent should know of the page as a whole. */
export function withPrefixLines(
  texts: { text: Lines; compactText: Lines },
  page: PageCondition,
): { text: Lines; compactText: Lines } {
  const { viewport = {} } = page;
  // An unknown height becomes 0, which also guards the divisions below and leaves out everything
  // about scrolling.
  const height = viewport.height || 0;
  const above = height ? Math.max(0, viewport.scrollY || 0) / height : 0;
  // With a height of 800, scrolled by 1200 in a page of 3000, 1000 remain: 1.5 screens above and
  // 1.25 below. Values below zero are raised to 0.
  const beyond = (viewport.scrollHeight || 0) - (viewport.scrollY || 0) - height;
  const below = height ? Math.max(0, beyond) / height : 0;
  const lines = [
    overlayLine(page),
    statsLine(page),
    height > 0 ? infoLine(above, below) : '',
    dialogsLine(page),
  ].filter(Boolean);
  // Without a height or a text there is nothing to frame, so the lines go in front without marks
  // for start and end.
  if (!(height > 0 && texts.text.length)) {
    return { text: [...lines, ...texts.text], compactText: [...lines, ...texts.compactText] };
  }
  // Whether there is more comes from the page's own flag, not from the number here, so a very
  // short way can be told as ~0.
  const head = viewport.hasMoreAbove
    ? `[↑ ~${shortest(above)} screen(s) above — browser_scroll up to reveal]`
    : '[Start of page]';
  const foot = viewport.hasMoreBelow
    ? `[↓ ~${shortest(below)} screen(s) below — browser_scroll down to reveal]`
    : '[End of page]';
  // An empty text stays empty instead of becoming bare lines, so that a caller can still tell by
  // its length that there is no compact form.
  const frame = (text: Lines) => (text.length ? [...lines, head, ...text, foot] : []);
  return { text: frame(texts.text), compactText: frame(texts.compactText) };
}

export function truncationHint(cap: number, dropped: number): string {
  // With nothing known to be dropped the middle clause falls away, and only the reached cap is
  // told.
  const left = dropped > 0 ? `,约 ${dropped}+ 个可交互控件未列出` : '';
  return `已达元素上限 ${cap}${left};可滚动定位、缩小范围或提高 maxElements`;
}

function statsLine(page: PageCondition): string {
  const { stats, elementCount } = page;
  const count = (name: keyof EnhancedSnapshotStats) => stats?.[name] ?? 0;
  const [open, closed] = [count('shadowOpenCount'), count('shadowClosedCount')];
  const images = count('imageCount');
  const occluded = count('ignoredByPaintOrderCount');
  // The notice stands directly before the link count without a comma, which is why each notice
  // ends in ' - '.
  return [
    `<page_stats>${noticeOf(page)}${count('linkCount')} links, ${elementCount} interactive, ${count('iframeCount')} iframes`,
    ...(open || closed ? [`${open} shadow(open), ${closed} shadow(closed)`] : []),
    ...(images ? [`${images} images`] : []),
    `${count('totalElements')} total elements${occluded ? `, ${occluded} occluded(behind overlay)` : ''}</page_stats>`,
  ].join(', ');
}

function noticeOf(page: PageCondition): string {
  const { navigationFailure: failure, readyState = '', pendingRequestCount, stats, download } = page;
  // Comes first, because a failed navigation explains an empty or unfinished page better than the
  // cases below.
  if (failure) {
    const { networkErrorCode, errorDescription, validatedUrl } = failure;
    const code = networkErrorCode === undefined ? '' : ` (${networkErrorCode})`;
    return `Navigation failed: ${errorDescription}${code}${validatedUrl && ` at ${validatedUrl}`} - `;
  }
  // An unknown ready state doesn't count as loading by itself; it shows as '?' when open requests
  // do.
  const isLoading = (readyState !== '' && readyState !== 'complete') || pendingRequestCount > 0;
  const requests = pendingRequestCount > 0 ? `, ${pendingRequestCount} request(s) in flight` : '';
  const details = `(readyState=${readyState || '?'}${requests})`;
  // Counts all elements, not just usable ones: 9 are nearly empty, 10 are not, and missing stats
  // count as 0. Loading is told before a download, and a download before the guess of an empty
  // page.
  if ((stats?.totalElements ?? 0) < FEWEST_ELEMENTS) {
    if (isLoading) return `Page nearly empty and still loading ${details} - `;
    if (!download) return 'Page appears empty (SPA not loaded?) - ';
    const { filename, savePath } = download.download;
    return `No page but a download: ${savePath || filename} (${download.state || 'started'}) - `;
  }
  return isLoading ? `Page still loading ${details} - ` : '';
}

function infoLine(above: number, below: number): string {
  // Compares the unrounded value: 0.21 shows as 0.2 with the hint, exactly 0.2 without it.
  const hint = below > WORTH_SCROLLING ? ' — scroll down to reveal more content' : '';
  return `<page_info>${tenths(above).toFixed(1)} pages above, ${tenths(below).toFixed(1)} pages below${hint}</page_info>`;
}

/** What has gone again by now, and would explain why the page is as it is. */
function dialogsLine({ dialogs = [] }: PageCondition): string {
  const told = dialogs.map(({ type, message, accepted }) => {
    // An alert has only one way out, so its accepted flag isn't looked at.
    const answer = type === 'alert' ? 'closed' : accepted ? 'accepted' : 'dismissed';
    // Quoting as JSON escapes line breaks and quotes, so a message stays on one line.
    return `${type} ${JSON.stringify(message)} (${answer})`;
  });
  return told.length ? `<answered_dialogs>${told.join(', ')}</answered_dialogs>` : '';
}

/** The first open dialog only: others lie under it. */
function overlayLine({ accessibility, stats }: PageCondition): string {
  let name = '';
  for (const node of accessibility?.byBackendNodeId.values() ?? []) {
    if (node.role !== 'dialog' && node.role !== 'alertdialog') continue;
    name = node.name.trim();
    // Stops at the first dialog even when its name is blank; then no overlay line is written,
    // whatever comes after it.
    break;
  }
  if (!name) return '';
  const occluded = stats?.ignoredByPaintOrderCount ?? 0;
  // Any covered element makes the dialog a blocking one, and the text says to deal with it first.
  // With none covered it says that the rest of the page stays usable.
  const [mark, body] = occluded
    ? [
        ` occluding="${occluded}"`,
        `页面上有打开的对话框/弹窗,它遮挡了页面其余约 ${occluded} 个元素(那些当前不可点);` +
          '只有弹窗内列出的元素可交互。先在弹窗内操作或关闭它,再继续。',
      ]
    : [
        '',
        '页面上有对话框/浮窗,但未遮挡页面主要内容;' +
          '按需在其内操作或关闭它即可,不必当作阻塞、也不影响操作页面其余部分。',
      ];
  return `<overlay name=${JSON.stringify(name)}${mark}>${body}</overlay>`;
}

function tenths(value: number): number {
  // 1.25 becomes 1.3.
  return Math.round(value * 10) / 10;
}

function shortest(value: number): string {
  // A whole number goes without its decimal, 2 rather than the 2.0 of the page info line.
  return String(tenths(value));
}
