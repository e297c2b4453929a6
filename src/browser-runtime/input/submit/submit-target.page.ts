/** A control as the page has it now, its addresses resolved. */
export interface SubmitInspection {
  connected: boolean;
  disabled: boolean;
  hidden: boolean;
  inert: boolean;
  tag: string;
  type: string;
  role: string;
  text: string;
  /**
   * Not just raw attributes: addresses, method, target and value come from properties where the
   * control has them.
   */
  attributes: Record<string, string>;
}

/** Runs in a page. */
export function inspectSubmitTarget(element: Element): SubmitInspection {
  // The cast only opens the properties. The element may be of another kind, hence the type checks
  // and fallbacks below.
  const control = element as HTMLButtonElement & HTMLAnchorElement;
  const read = (name: string) => element.getAttribute(name) ?? '';
  const { tagName, isConnected, ownerDocument } = element;
  const tag = tagName.toLowerCase();
  // The property also finds a form that the control is tied to from outside it. Elements without
  // that property, such as a div with a role, fall back to the enclosing form.
  const form = control.form ?? element.closest('form');
  /** A form's own fields can stand in the way of its properties. */
  const ofForm = (name: 'action' | 'method' | 'target') =>
    form ? String(Reflect.get(HTMLFormElement.prototype, name, form)) : '';
  // The property supplies the default: a button without a type attribute reads as 'submit'.
  const type = (typeof control.type === 'string' && control.type ? control.type : read('type')).toLowerCase();
  const isButton = tag === 'button' || (tag === 'input' && ['button', 'submit', 'image'].includes(type));
  // Without a view there is no style, and neither display nor visibility can then mark the control
  // hidden.
  const { display, visibility } = ownerDocument?.defaultView?.getComputedStyle(element) ?? {};
  const text = control.innerText || element.textContent || read('aria-label') || read('title');
  // Missing attributes are stored as empty strings, so the keys and their order stay the same.
  // guardSubmission compares two inspections as JSON and relies on that.
  const plain = ['aria-label', 'aria-hidden', 'name', 'title', 'placeholder', 'role', 'type'];
  return {
    connected: isConnected && Boolean(ownerDocument),
    disabled:
      control.disabled === true ||
      read('disabled') !== '' ||
      read('aria-disabled') === 'true' ||
      element.closest('fieldset[disabled]') !== null,
    hidden:
      control.hidden === true ||
      read('aria-hidden') === 'true' ||
      display === 'none' ||
      visibility === 'hidden' ||
      visibility === 'collapse',
    inert: control.inert === true || element.hasAttribute('inert'),
    tag,
    type,
    role: read('role') || (isButton ? 'button' : ''),
    text: text.replace(/\s+/g, ' ').trim().slice(0, 500),
    attributes: {
      ...Object.fromEntries(plain.map((name) => [name, read(name)])),
      // Without an address of its own, a button's property gives the page's and not the form's.
      formaction: read('formaction') ? control.formAction : ofForm('action'),
      formmethod: control.formMethod || ofForm('method') || read('formmethod'),
      formtarget: control.formTarget || ofForm('target') || read('formtarget'),
      href: typeof control.href === 'string' ? control.href : read('href'),
      value: 'value' in control ? String(control.value) : read('value'),
      inert: element.hasAttribute('inert') ? 'true' : '',
    },
  };
}
