import type { ContextMenuFacts, KeyInput } from '../../contract.js';

/** What the engine's own world in each frame tells. */
export type WorldReport =
  | { report: 'focus' }
  /** The person has pressed a mouse button or put a finger down. */
  | { report: 'press' }
  /** It is up again, or has begun a drag and drop. */
  | { report: 'release' }
  /** A key has gone down, other than Shift and its like, or an input method has begun or ended a word. */
  | { report: 'typing'; key: string; isComposing: boolean; at: number }
  | { report: 'title'; title: string }
  | { report: 'icons'; urls: string[] }
  /** `place` is where in the whole window of the given size, title bar included. */
  | { report: 'menu'; facts: ContextMenuFacts; place: { x: number; y: number; width: number; height: number } }
  | { report: 'key'; input: KeyInput; code: string; keyCode: number };

/** Runs in an isolated world of every frame, before the page's scripts, which can neither see nor stop it. */
export function pageWorld(binding: string, filesHost: string, clientPressure: number): void {
  const send = (globalThis as unknown as Record<string, (report: string) => void>)[binding];
  if (!send || 'quorLetThrough' in globalThis) return;
  const tell = (report: WorldReport) => send(JSON.stringify(report));

  addEventListener('focus', () => tell({ report: 'focus' }), true);
  addEventListener(
    'pointerdown',
    (event) => event.isTrusted && event.pressure !== clientPressure && tell({ report: 'press' }),
    true,
  );
  for (const type of ['pointerup', 'pointercancel'] as const) {
    addEventListener(type, (event) => event.isTrusted && tell({ report: 'release' }), true);
  }
  const tellTyping = (event: Event, key: string, isComposing: boolean) =>
    tell({ report: 'typing', key, isComposing, at: performance.timeOrigin + event.timeStamp });
  addEventListener('compositionstart', (event) => tellTyping(event, event.type, true), true);
  addEventListener('compositionend', (event) => tellTyping(event, event.type, false), true);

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

  // Only keys that the shell can want for itself are held back until it has answered.
  const letThrough: string[] = [];
  Object.assign(globalThis, { quorLetThrough: (press: string) => letThrough.push(press) });
  const isLetThrough = ({ code, key }: KeyboardEvent) => {
    // Others may have come in the meantime.
    const at = letThrough.indexOf(`${code} ${key}`);
    if (at !== -1) letThrough.splice(at, 1);
    return at !== -1;
  };
  addEventListener(
    'keydown',
    (event) => {
      const { key, code, keyCode, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift, repeat } = event;
      if (!event.isTrusted || ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta'].includes(key)) return;
      const isWanted = key === 'F12' || ((control || meta) && 'wi0+=-'.includes(key.toLowerCase()));
      if (!isWanted || isLetThrough(event)) {
        tellTyping(event, key, event.isComposing);
        return;
      }
      event.preventDefault();
      event.stopImmediatePropagation();
      const input: KeyInput = { type: 'keyDown', key, control, meta, alt, shift, isAutoRepeat: repeat };
      tell({ report: 'key', input, code, keyCode });
    },
    true,
  );

  if (self !== top) return;
  let title: string | null = null;
  let icons = '';
  const look = () => {
    if (document.title !== (title ?? '')) {
      title = document.title;
      tell({ report: 'title', title });
    }
  };
  const lookForIcons = () => {
    const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i][href]')];
    const declared = links.map((link) => link.href);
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
