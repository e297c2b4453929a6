import type { ContextMenuFacts } from '../../contract.js';
import type { InputReport, PlaceInWindow, watchInput as watch } from '../input/watch-input.page.js';

/** What the engine's own world in each frame tells. */
export type WorldReport =
  | InputReport
  | { report: 'title'; title: string }
  | { report: 'icons'; urls: string[] }
  | { report: 'menu'; facts: ContextMenuFacts; place: PlaceInWindow };

/** Runs in an isolated world of every frame, before the page's scripts, which can neither see nor stop it. */
export function pageWorld(
  binding: string,
  filesHost: string,
  watchInput: typeof watch,
  clientPressure: number,
  isWindows: boolean,
): void {
  const send = (globalThis as unknown as Record<string, (report: string) => void>)[binding];
  if (!send || 'quorLetThrough' in globalThis) return;
  const tell = (report: WorldReport) => send(JSON.stringify(report));

  watchInput(tell, clientPressure, isWindows);
  // Chromium keeps track of a frame that goes only if that has something to do then, and until it is done. What the frame
  // requested meanwhile would belong to no view otherwise, and pass by the request hook.
  addEventListener('pagehide', () => {});

  addEventListener(
    'contextmenu',
    (event) => {
      const element = event.target as HTMLElement;
      const field = element.closest?.('input, textarea') as HTMLInputElement | null;
      const media = element.closest?.('img, video, audio, canvas') as HTMLImageElement | null;
      const selectionText = field
        ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
        : String(getSelection() ?? '');
      const isEditable = Boolean(field ? !field.readOnly && !field.disabled : element.isContentEditable);
      tell({
        report: 'menu',
        place: { x: event.screenX - screenX, y: event.screenY - screenY, width: outerWidth, height: outerHeight },
        facts: {
          x: 0,
          y: 0,
          selectionText,
          mediaType: media
            ? { IMG: 'image', VIDEO: 'video', AUDIO: 'audio', CANVAS: 'canvas' }[media.tagName]!
            : 'none',
          srcURL: media?.currentSrc || media?.src || '',
          linkURL: (element.closest?.('a[href]') as HTMLAnchorElement | null)?.href ?? '',
          isEditable,
          editFlags: {
            canCut: isEditable && selectionText !== '',
            canCopy: selectionText !== '',
            canPaste: isEditable,
            canSelectAll: true,
          },
          misspelledWord: '',
          dictionarySuggestions: [],
        },
      });
    },
    true,
  );

  if (self !== top) return;
  // A page takes its first focus into the main document. Before anybody has pressed anything this is silent; with the first
  // press into a frame of another site it would come late, and take the focus from there.
  focus();
  // A page can name hundreds of MB, again and again. Chromium itself shows no longer title and goes to no longer address.
  const LONGEST_TITLE = 4096;
  const LONGEST_ADDRESS = 2 * 2 ** 20;
  let title: string | null = null;
  let icons = '';
  const look = () => {
    if (document.title !== (title ?? '')) {
      title = document.title;
      tell({ report: 'title', title: title.slice(0, LONGEST_TITLE) });
    }
  };
  const lookForIcons = () => {
    const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i][href]')];
    const declared = links.map((link) => link.href).filter((url) => url.length <= LONGEST_ADDRESS);
    const isOnline = location.protocol.startsWith('http') && location.hostname !== filesHost;
    const urls = declared.length || !isOnline ? declared : [`${location.origin}/favicon.ico`];
    if (urls.join(' ') === icons) return;
    icons = urls.join(' ');
    tell({ report: 'icons', urls });
  };
  let watched: Node = document;
  const observer = new MutationObserver(() => {
    look();
    if (document.readyState !== 'loading') lookForIcons();
    // The head is small; the whole document is watched only until there is one.
    if (document.head && watched !== document.head) watch(document.head);
  });
  const watch = (node: Node) => {
    watched = node;
    observer.disconnect();
    observer.observe(node, { childList: true, subtree: true, characterData: true, attributes: node !== document });
  };
  watch(document.head ?? document);
  const ready = () => {
    look();
    lookForIcons();
  };
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', ready, { once: true });
  else ready();
}

/**
 * Pages call other programs by addresses such as "tel:1", and remain to be used. A view hands nothing to those: Chromium would
 * show an error in the page's place.
 */
export function stayWhenCallingPrograms(): void {
  const shown = /^(https?|file|blob|data|about|javascript|chrome(-extension)?|mailto):/;
  type NavigateEvent = Event & { destination: { url: string } };
  (globalThis as unknown as { navigation: EventTarget }).navigation.addEventListener('navigate', (event) => {
    if (!shown.test((event as NavigateEvent).destination.url)) event.preventDefault();
  });
}
