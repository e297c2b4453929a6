/** Page functions that find the file input to a control. They find each other by name, so they are sent together. */

/** The file input that belongs to the element; null when there is none. Never chooses between two. */
export function quorFindFileInputNearElement(element: Element): HTMLInputElement | null {
  const selector = 'input[type="file" i]';
  const { control } = element.closest('label') ?? {};
  if (control?.matches(selector)) return control as HTMLInputElement;
  // A form's own can be its field of that name, and lead back into the form for ever.
  const parentOf = (inner: Element): Element | null => Reflect.get(Node.prototype, 'parentElement', inner);
  // From the element outward: what lies next to it belongs to it before what is further away.
  for (let around: Element | null = element; around; around = parentOf(around)) {
    if (around.matches(selector)) return around as HTMLInputElement;
    const [found, other] = around.querySelectorAll<HTMLInputElement>(selector);
    if (other) throw new Error('Multiple file upload inputs match the selected element');
    if (found) return found;
  }
  return quorUniqueFileInputOnPage(element.ownerDocument);
}

export function quorUniqueFileInputOnPage(page: Document): HTMLInputElement | null {
  const [found, other] = page.querySelectorAll<HTMLInputElement>('input[type="file" i]');
  return other ? null : (found ?? null);
}

/** An input that takes one file would keep one of several and say nothing. */
export function takesSeveralFiles(input: Element): boolean {
  return (input as HTMLInputElement).multiple || (input as HTMLInputElement).webkitdirectory;
}
