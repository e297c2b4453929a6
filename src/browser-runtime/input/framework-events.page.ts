import type { quorDeepActiveElementInfo } from '../../base/active-element.page.js';

/** What a field was told after its text had changed. */
export interface FrameworkEventReport {
  ok: boolean;
  /** "contenteditable" when it was told nothing. */
  skipped?: string;
  eventCount?: number;
  events?: string[];
  flags?: { reactValueTracker?: boolean; reactInternal?: boolean; vue?: boolean; jquery?: boolean };
  error?: string;
}

type Field = HTMLElement & {
  value?: unknown;
  /** React's memory of the value; it takes an event for news only when the two differ. */
  _valueTracker?: { setValue?(value: string): void };
  __vue__?: unknown;
  _vnode?: unknown;
  __vueParentComponent?: unknown;
  __quorLastFrameworkEventValue?: string;
};

interface JQueryField {
  trigger(type: string): void;
  data(key: string): unknown;
  datepicker(command: string): void;
}

/** Runs in a page and tells the field that has the keyboard of its text, in every way that a framework may listen for. */
export function fireFrameworkEvents(find: typeof quorDeepActiveElementInfo): FrameworkEventReport {
  const el = find().el as Field | null;
  if (!el) return { ok: false, error: 'no active element' };
  const hasValue = 'value' in el;
  const isEditable = el.isContentEditable || ['', 'true'].includes(el.getAttribute('contenteditable') ?? 'none');
  // It has had the real keys. Editors that don't ask who sent an event would insert the whole text once more.
  if (isEditable && !hasValue) return { ok: true, skipped: 'contenteditable', eventCount: 0, events: [], flags: {} };

  const view = el.ownerDocument.defaultView ?? window;
  const value = String((hasValue ? el.value : el.textContent) ?? '');
  const lastValue = el.__quorLastFrameworkEventValue ?? '';
  const { jQuery } = window as { jQuery?: { (element: Element): JQueryField; fn?: object } };
  const flags = {
    reactValueTracker: Boolean(el._valueTracker),
    reactInternal: Object.keys(el).some((key) => /^__react(Props|EventHandlers|Fiber|InternalInstance)\$/.test(key)),
    vue: Boolean(el.__vue__ || el._vnode || el.__vueParentComponent),
    jquery: Boolean(jQuery?.fn),
  };

  const events: string[] = [];
  const attempt = (act: () => void) => {
    try {
      act();
      return true;
    } catch {
      return false; // The page's own trouble, or an event that can't be made there.
    }
  };
  const shared = { bubbles: true, cancelable: true };
  const fire = (type: string) => {
    el.dispatchEvent(new view.Event(type, shared));
    events.push(type);
  };
  const fireFocus = (type: string) => {
    el.dispatchEvent(new view.FocusEvent(type, shared));
    events.push(type);
  };
  const fireInput = (type: string, inputType = 'insertText') => {
    el.dispatchEvent(new view.InputEvent(type, { ...shared, data: value, inputType }));
    events.push(type);
  };

  attempt(() => el.focus());
  attempt(() => fireFocus('focus'));
  attempt(() => fireFocus('focusin'));
  attempt(() => el._valueTracker?.setValue?.(lastValue));
  attempt(() => fireInput('beforeinput')) || attempt(() => fire('beforeinput'));
  if (!attempt(() => fireInput('input'))) fire('input');
  fire('change');
  // A field that offers a list of its own closes it then, and many empty themselves when nothing was chosen.
  const offersList = el.matches(
    '[role=combobox], [autocomplete=off i], [aria-autocomplete]:not([aria-autocomplete=none])',
  );
  // One in an item of a table or tree is there only while the item is edited, which ends then, often without its text.
  const isInItem = el.closest('[role=gridcell], [role=treeitem], [role=option]') !== null;
  if (!offersList && !isInItem) {
    attempt(() => fireFocus('focusout'));
    attempt(() => fireFocus('blur'));
  }
  if (flags.reactValueTracker || flags.reactInternal) attempt(() => fireInput('input', 'insertReplacementText'));
  if (flags.jquery) {
    const field = () => jQuery!(el);
    attempt(() => field().trigger('input'));
    attempt(() => field().trigger('change'));
    attempt(() => field().data('datepicker') && field().datepicker('update'));
  }
  if (flags.vue) setTimeout(() => el.dispatchEvent(new view.Event('input', { bubbles: true })), 0);
  el.__quorLastFrameworkEventValue = value;
  return { ok: true, eventCount: events.length, events, flags };
}
