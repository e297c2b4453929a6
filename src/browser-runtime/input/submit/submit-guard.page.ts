import type { WrongFieldWatch, watchForWrongField } from '../../interaction/wrong-field.page.js';
import type { inspectSubmitTarget, SubmitInspection } from './submit-target.page.js';

/** What has to be so when the press comes: the text of a field, or all that a control says of itself. */
export type Guarded = { text: string } | { control: SubmitInspection };

interface SubmissionGuard {
  /** The press was kept from the page. */
  isStopped: boolean;
  fields: WrongFieldWatch;
  remove(): void;
}

/**
 * Runs in a page. Between the last look from outside and the click there is time for the page to change what will be sent.
 * From now on a press at the place is stopped when that has happened. False when it has happened already.
 */
export function guardSubmission(
  element: Element,
  name: string,
  wanted: Guarded,
  place: { x: number; y: number },
  inspect: typeof inspectSubmitTarget,
  watchFields: typeof watchForWrongField,
): boolean {
  const view = element.ownerDocument.defaultView as Window & typeof globalThis;
  const facts = ({ tag, type, text, attributes }: SubmitInspection) => JSON.stringify([tag, type, text, attributes]);
  const isSame = () => {
    if (!element.isConnected) return false;
    if ('control' in wanted) return facts(inspect(element)) === facts(wanted.control);
    const { prototype } = element.localName === 'textarea' ? view.HTMLTextAreaElement : view.HTMLInputElement;
    return Reflect.get(prototype, 'value', element) === wanted.text;
  };
  /** What the user presses elsewhere is theirs. A frame may have moved under the pointer, so that no place in it is safe. */
  const isThere = ({ clientX, clientY }: MouseEvent) =>
    view.top !== view || Math.hypot(clientX - place.x, clientY - place.y) < 5;
  /** A closed shadow tree shows only its host. */
  const isHit = (event: Event) =>
    event.composedPath().includes(element) || (event.target as Element).getRootNode() !== element.getRootNode();

  if (!isSame()) return false;
  const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'];
  const guard: SubmissionGuard = {
    isStopped: false,
    fields: watchFields(element.getRootNode()),
    remove() {
      for (const type of types) view.removeEventListener(type, check, true);
    },
  };
  const check = (event: Event) => {
    if (!event.isTrusted || !isThere(event as MouseEvent)) return;
    guard.isStopped ||= !isSame() || ('control' in wanted && !isHit(event));
    if (guard.isStopped) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (event.type === 'click') guard.remove();
  };
  for (const type of types) view.addEventListener(type, check, true);
  Object.defineProperty(element, name, { value: guard, configurable: true });
  return true;
}

export interface Submission {
  /** The press was. */
  isStopped: boolean;
  wrongField: string;
}

/** Runs in a page. Tells what became of the press; null when nothing has guarded it. */
export function releaseSubmission(element: Element, name: string): Submission | null {
  const holder = element as unknown as Record<string, SubmissionGuard | undefined>;
  const guard = holder[name];
  if (!guard) return null;
  guard.remove();
  guard.fields.end();
  delete holder[name];
  return { isStopped: guard.isStopped, wrongField: guard.fields.found };
}
