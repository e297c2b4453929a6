/*
 * Takes pictures of a tab or of one element, and prints the tab to PDF. A picture for the agent
 * goes back as data together with a token, while the saving methods write a file and report its
 * size. Both kinds of picture build their request in one helper and send it through one capture
 * method, which falls back to the tab's own page when a frame can't be captured. Highlight
 * overlays are removed before each capture or print, unless a picture is asked for with them.
 */
import { basename } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { writePrivateFile } from '../../base/private-file.js';
import { errorText, textOf } from '../../base/text.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

type Params = Record<string, unknown>;
type CaptureRequest = Protocol.Page.CaptureScreenshotRequest;

/** Width and height in inches. */
const PAPER_FORMATS: Record<string, readonly [width: number, height: number]> = {
  a3: [11.69, 16.54],
  a4: [8.27, 11.69],
  a5: [5.83, 8.27],
  letter: [8.5, 11],
  legal: [8.5, 14],
  tabloid: [11, 17],
};
const CLIP_FIELDS = ['x', 'y', 'width', 'height'] as const;

/** What Chromium answers for a frame of another site. */
const NOT_FOR_FRAMES = /top-level target/i;

/** Pictures and prints of a tab. */
export const pictureOperations = {
  /** For the agent's own eyes. What it sees there licenses one click at a place of the picture. */
  async screenshot(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    const { index, _quorDecisionToken: token } = params;
    // Compared with undefined and null rather than by truth, so that index 0 still means an
    // element.
    const isOfElement = index !== undefined && index !== null;
    const element = isOfElement ? await this._elementForAction(entry, index, token, 'screenshot') : null;
    const sessionId = element?.sessionId || undefined;
    const includeHighlights = params.includeHighlights === true;
    if (!includeHighlights) await this._removeHighlightOverlays(entry, sessionId);
    // Measuring scrolls the element into view, so it has to come before the capture. The clip then
    // counts from the document's beginning, with that scroll included.
    const place = element && (await this._elementScreenshotClip(entry, element, sessionId));
    const request = { ...captureRequest(params), ...(place && { clip: place.clip }) };
    const { data } = await this._capturePage(entry, request, sessionId);
    // The token is issued after the capture, so a failed picture brings none.
    return {
      data,
      format: request.format,
      ...(includeHighlights && { includeHighlights }),
      ...(place && { clipSource: place.source }),
      visualEvidenceToken: this._issueVisualEvidence(entry),
    };
  },

  /** A frame of another site can't be photographed by itself, so its page is, where it shows the frame. */
  async _capturePage(entry: WorkbenchEntry, request: CaptureRequest, sessionId?: string) {
    const { client } = entry;
    try {
      return await client.send('Page.captureScreenshot', request, sessionId);
    } catch (error) {
      // Only a clipped picture of a frame's session can be taken another way. Any other failure
      // goes to the caller unchanged.
      if (!sessionId || !request.clip || !NOT_FOR_FRAMES.test(errorText(error))) throw error;
    }
    const inner = await this._scrollOffset(entry, sessionId);
    const origin = await this._frameOrigin(entry, sessionId);
    const outer = await this._scrollOffset(entry);
    const { x, y } = request.clip;
    // Goes from the frame's document to its viewport, on to the tab's viewport and then to the
    // tab's document. With y 500, a frame scrolled by 300 that begins at 120 and a page scrolled
    // by 1000, the clip starts at 500 - 300 + 120 + 1000 = 1320. Width, height and scale stay as
    // they were.
    const clip = { ...request.clip, x: x - inner.x + origin.x + outer.x, y: y - inner.y + origin.y + outer.y };
    return client.send('Page.captureScreenshot', { ...request, clip });
  },

  /** Into the file that the agent names, or under a free name in the downloads folder. */
  async saveScreenshot(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    const given = CLIP_FIELDS.filter((field) => textOf(params[field]).trim());
    // The remainder is 0 only for none or all four fields, so one to three of them are refused.
    if (given.length % CLIP_FIELDS.length) throw new Error('x, y, width and height are only of use together');
    // Filtering keeps the order of the field list, so the values fall to the right names. With no
    // fields the zeros go unused.
    const [x = 0, y = 0, width = 0, height = 0] = given.map((field) => Number(params[field]));
    const request = captureRequest(params);
    if (given.length) request.clip = { x, y, width, height, scale: 1 };
    if (params.includeHighlights !== true) await this._removeHighlightOverlays(entry);
    const bytes = Buffer.from((await this._capturePage(entry, request)).data, 'base64');
    const wanted = textOf(params.path).trim();
    // A named path ends the method here, with only the byte count in the answer. The format and
    // the file name are told only for a file in the downloads folder.
    if (wanted) {
      await writePrivateFile(wanted, bytes);
      return { bytes: bytes.length };
    }
    const { format } = request;
    // The protocol says jpeg and the file ends in jpg, while the answer keeps the protocol's word.
    const extension = format === 'jpeg' ? 'jpg' : format;
    const fileName = firstText(params.file_name, params.fileName);
    const path = await this._saveDownload(bytes, fileName, extension, 'screenshot');
    return { bytes: bytes.length, fileName: basename(path), format, path };
  },

  // Prints the whole tab to a file in the downloads folder. The paper is checked before the
  // overlays are removed, so an unknown format leaves the page as it was.
  async savePdf(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    const paperFormat = (firstText(params.paper_format, params.paperFormat).trim() || 'a4').toLowerCase();
    const paper = PAPER_FORMATS[paperFormat];
    if (!paper) {
      throw new Error(`Unknown paper format ${paperFormat}. Known are ${Object.keys(PAPER_FORMATS).join(', ')}.`);
    }
    await this._removeHighlightOverlays(entry);
    const [paperWidth, paperHeight] = paper;
    // Backgrounds are printed unless switched off with exactly false, and a scale that is missing,
    // 0 or not a number becomes 1. A page size set in the page's own CSS wins over the paper
    // chosen here.
    const { data } = await entry.client.send('Page.printToPDF', {
      printBackground: (params.print_background ?? params.printBackground) !== false,
      landscape: params.landscape === true,
      scale: Number(params.scale) || 1,
      paperWidth,
      paperHeight,
      preferCSSPageSize: true,
    });
    const bytes = Buffer.from(data, 'base64');
    const fileName = firstText(params.file_name, params.fileName, entry.webContents.getTitle());
    const path = await this._saveDownload(bytes, fileName, 'pdf', 'print');
    // The name is read from the path that saving gave back, as it may differ from the one asked
    // for.
    return { fileName: basename(path), paperFormat, bytes: bytes.length, mimeType: 'application/pdf', path };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type PictureOperations = typeof pictureOperations;

/**
 * Builds a new object each time, so a caller may add its clip to it. The format falls back to png
 * and jpg becomes jpeg, the protocol's name for it. Quality is left out altogether when none is
 * given, since Number(null) would ask for 0.
 */
function captureRequest({ format: wanted, fullPage, quality }: Params) {
  const format = firstText(wanted).toLowerCase() || 'png';
  return {
    format: (format === 'jpg' ? 'jpeg' : format) as 'png' | 'jpeg',
    fromSurface: true,
    captureBeyondViewport: fullPage === true,
    ...(quality !== undefined && quality !== null && { quality: Number(quality) }),
  } as CaptureRequest & { format: 'png' | 'jpeg' };
}
