/**
 * Counts the structural changes in a page that could matter to a coming press, by means of a
 * MutationObserver. An installer builds a state with the factory, which it gets as an argument
 * because these functions run in the page, and stores it by registry name and token on the global
 * object or on one element. The observer feeds consume as changes arrive; readWatch drains what is
 * still queued and returns plain values, and disposeWatch disconnects the observer and removes the
 * entry. Install, read and dispose must therefore use the same holder, registry and token.
 */
export interface FirstMutation {
  type: MutationRecordType;
  /** Empty for other changes. */
  attribute: string;
  targetTag: string;
}

export interface FormSubmitMutationState {
  ok: true;
  /** Something has changed that a press could meet. */
  changed: boolean;
  count: number;
  first: FirstMutation | null;
  observer: MutationObserver;
  roots: Node[];
  /** The control whose surroundings count more; none for a whole document. */
  anchor: Element | null;
  rootsAvailable(): boolean;
  /**
   * Called by the observer and by readWatch. Taking the queued records empties the queue, so no
   * record is counted twice.
   */
  consume(records: MutationRecord[]): void;
}

export interface WatchFailure {
  ok: false;
  reason: string;
  error?: string;
}

export type WatchReading = Pick<FormSubmitMutationState, 'ok' | 'changed' | 'count' | 'first'>;
type CreateState = typeof __quorCreateFormSubmitMutationState;
type States = Record<string, FormSubmitMutationState>;

/**
 * Runs in a page and watches its structure. What typing itself changes is left out: values, the looks of a field that has
 * the focus, and what the shell draws.
 */
export function __quorCreateFormSubmitMutationState(
  candidateRoots: (Node | null | undefined)[],
  anchor: Element | null = null,
): FormSubmitMutationState | WatchFailure {
  // Only these attributes produce records. Value, class and style are not among them, so typing
  // and restyling alone stay silent.
  const attributeFilter = [
    ...['action', 'aria-controls', 'aria-disabled', 'aria-expanded', 'aria-haspopup', 'aria-hidden', 'aria-pressed'],
    ...['aria-selected', 'contenteditable', 'disabled', 'for', 'form', 'formaction', 'formmethod', 'formtarget'],
    ...['hidden', 'href', 'id', 'inert', 'method', 'name', 'open', 'popover', 'readonly', 'required', 'role', 'src'],
    ...['tabindex', 'target', 'type'],
  ];
  const dynamicSelector = [
    'input,textarea,select,button,option,optgroup,form,dialog,a[href],[role],[aria-live],[aria-modal],[aria-controls]',
    '[aria-expanded],[aria-haspopup],[contenteditable],[popover],[tabindex]',
  ].join();
  const [elementType, documentType, fragmentType] = [1, 9, 11];
  if (typeof MutationObserver !== 'function') return { ok: false, reason: 'observer-unavailable' };
  const isNode = (root: Node | null | undefined): root is Node => typeof root?.nodeType === 'number';
  if (!candidateRoots.length || !candidateRoots.every(isNode)) return { ok: false, reason: 'root-unavailable' };
  // An element outside a shadow tree has its document as root node, so installElementWatch passes
  // the same node twice and one root is left. Within a shadow tree there are two.
  const roots = [...new Set(candidateRoots as Node[])];

  const elementOf = (node: Node) => (node.nodeType === elementType ? (node as Element) : node.parentElement);
  const isArtifact = (node: Node) => Boolean(elementOf(node)?.closest('[id^="__quor_"], [class*="__quor_"]'));
  const containerOf = (element: Element): Node | null => {
    try {
      const root = element.getRootNode();
      // The nearest form comes first. The search for it doesn't leave a shadow tree, so a control
      // without a form in its own tree gets the whole shadow root, and elsewhere just its parent.
      return element.closest('form') ?? (root.nodeType === fragmentType ? root : element.parentElement);
    } catch {
      return element.parentElement;
    }
  };
  const container = anchor && containerOf(anchor);
  // A moved node counts when it lies in the container and also when it holds the container, as
  // when a whole panel with the form is taken out of the page.
  const touchesContainer = (target: Node, moved: Node[]) =>
    container !== null &&
    (container.contains(target) || moved.some((node) => container.contains(node) || node.contains(container)));
  const looksDynamic = (node: Node) => {
    const element = elementOf(node);
    if (!element || isArtifact(element)) return false;
    if (element.matches(dynamicSelector) || element.querySelector(dynamicSelector)) return true;
    const { position, zIndex } = getComputedStyle(element);
    // A z-index of auto parses to NaN, which is not above 0, so a positioned element without a
    // number doesn't count as an overlay.
    return (position === 'fixed' || position === 'absolute') && Number.parseFloat(zIndex) > 0;
  };
  const isRelevant = ({ type, target, addedNodes, removedNodes }: MutationRecord) => {
    const moved = [...addedNodes, ...removedNodes];
    if (isArtifact(target) || (moved.length && moved.every(isArtifact))) return false;
    // Near the anchor even a plain text change counts. Elsewhere a ticking clock in a bare span is
    // ignored, while a new button or dialog is not.
    if (touchesContainer(target, moved)) return true;
    return type === 'childList' ? moved.some(looksDynamic) : looksDynamic(target);
  };

  /** React takes the name from a field and gives it back with each key, which is no change. */
  const withoutReturns = (records: MutationRecord[]) => {
    // Within one batch, only the first record for an attribute of a node is kept, and only if its
    // old value differs from the present one. A name that goes from email to nothing and back
    // gives two records and no change; an id that goes from a to b to c counts once.
    const seen = new Map<Node, Set<string>>();
    return records.filter(({ type, target, attributeName, oldValue }) => {
      if (type !== 'attributes' || !attributeName) return true;
      const names = seen.get(target) ?? new Set();
      const isFirst = !names.has(attributeName);
      seen.set(target, names.add(attributeName));
      return isFirst && oldValue !== (target as Element).getAttribute(attributeName);
    });
  };

  const state: Omit<FormSubmitMutationState, 'observer'> = {
    ok: true,
    changed: false,
    count: 0,
    first: null,
    roots,
    anchor,
    // Without an anchor the first test passes. A document that has lost its window is no longer
    // available, even though its nodes still exist.
    rootsAvailable: () =>
      anchor?.isConnected !== false &&
      roots.every((root) =>
        root.nodeType === documentType
          ? Boolean((root as Document).documentElement && (root as Document).defaultView)
          : root.isConnected,
      ),
    consume(records) {
      for (const record of withoutReturns(records)) {
        if (!isRelevant(record)) continue;
        const { type, attributeName, target } = record;
        const targetTag = elementOf(target)?.tagName.toLowerCase() ?? '';
        state.changed = true;
        state.count += 1;
        state.first ??= { type, attribute: attributeName ?? '', targetTag };
      }
    },
  };
  const observer = new MutationObserver((records) => state.consume(records));
  try {
    for (const root of roots) {
      const changes = { childList: true, characterData: true, attributeFilter, attributeOldValue: true };
      // Observing a subtree doesn't reach into shadow trees, which is why the root of a watched
      // element is observed besides its document.
      observer.observe(root, { subtree: true, ...changes });
    }
  } catch (error) {
    observer.disconnect();
    return { ok: false, reason: 'observer-install-failed', error: String((error as Error).message) };
  }
  return Object.assign(state, { observer });
}

/** Runs in a page, for its whole document. */
export function installDocumentWatch(
  registry: string,
  token: string,
  createState: CreateState,
): { ok: true; rootCount: number } | WatchFailure {
  if (typeof document === 'undefined' || !document) return { ok: false, reason: 'document-unavailable' };
  const holder = globalThis as unknown as Record<string, States | undefined>;
  if (typeof holder[registry] !== 'object' || !holder[registry]) holder[registry] = Object.create(null) as States;
  const states = holder[registry];
  // A second install under the same token replaces the first, whose observer would otherwise go on
  // running.
  states[token]?.observer.disconnect();
  const state = createState([document]);
  if (!state.ok) return state;
  states[token] = state;
  return { ok: true, rootCount: state.roots.length };
}

/** Runs in a page, for the document and the shadow tree of one element. */
export function installElementWatch(
  element: Element,
  registry: string,
  token: string,
  createState: CreateState,
): { ok: true; rootCount: number } | WatchFailure {
  const { ownerDocument } = element;
  if (!ownerDocument || typeof element.getRootNode !== 'function')
    return { ok: false, reason: 'element-root-unavailable' };
  const holder = element as unknown as Record<string, States | undefined>;
  try {
    if (typeof holder[registry] !== 'object' || !holder[registry]) {
      const value = Object.create(null) as States;
      // Configurable, so that disposeWatch can delete it again; not enumerable, so that page code
      // looping over the element's keys doesn't meet it.
      Object.defineProperty(element, registry, { value, configurable: true, enumerable: false, writable: false });
    }
  } catch (error) {
    return { ok: false, reason: 'element-registry-unavailable', error: String((error as Error).message) };
  }
  const states = holder[registry]!;
  states[token]?.observer.disconnect();
  const state = createState([ownerDocument, element.getRootNode()], element);
  if (!state.ok) return state;
  states[token] = state;
  return { ok: true, rootCount: state.roots.length };
}

/** Runs in a page. `holder` is what the watch was installed for: an element, or else the page itself. */
export function readWatch(holder: object | null, registry: string, token: string): WatchReading | WatchFailure {
  const states = (holder ?? globalThis) as Record<string, States | undefined>;
  const state = states[registry]?.[token];
  // A page that was loaded anew has a new global object without the registry, so a reload is read
  // as a missing watch and not as an unchanged page.
  if (!state?.observer || !state.consume) return { ok: false, reason: 'watch-missing' };
  // What has changed by now counts, whether or not the observer has been told.
  state.consume(state.observer.takeRecords());
  if (!state.rootsAvailable()) return { ok: false, reason: 'root-unavailable' };
  const { changed, count, first } = state;
  return { ok: true, changed, count, first };
}

/** Runs in a page and leaves nothing behind there. */
export function disposeWatch(holder: object | null, registry: string, token: string): { ok: true } {
  const owner = (holder ?? globalThis) as Record<string, States | undefined>;
  const states = owner[registry];
  states?.[token]?.observer.disconnect();
  if (states) delete states[token];
  // Other tokens may share the registry, so it goes only with the last of them.
  if (states && !Object.keys(states).length) delete owner[registry];
  return { ok: true };
}
