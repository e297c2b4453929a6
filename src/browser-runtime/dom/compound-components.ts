/*
 * Derives what the text of a page says about form and media controls beyond their plain markup.
 * One path copies a node's attributes and adjusts the copy; another makes a list of parts from the
 * node's tag and attributes, which `formatCompoundComponents` then writes as one string. The
 * option list and the chosen option's text both come from `optionsIn`, so they agree on which
 * options belong to a select. The nodes themselves are left unchanged.
 */
import { compact } from './decoding.js';
import type { AttributeMap, CompoundComponent, SnapshotNode } from './types.js';

/**
 * The cap also bounds `optionsCount`: a select with 20 labelled options reports count=8 and lists
 * the first four.
 */
const MAX_OPTION_TEXTS = 8;
const OPTIONS_IN_COMPONENT = 4;
const MAX_OPTION_TEXT = 80;

const DATE_PATTERNS = new Map([
  ['date', 'YYYY-MM-DD'],
  ['time', 'HH:MM'],
  ['datetime-local', 'YYYY-MM-DDTHH:MM'],
  ['month', 'YYYY-MM'],
  ['week', 'YYYY-W##'],
]);
/**
 * Matches a whole word between hyphens, underscores, white space or the ends: "form-datepicker"
 * matches, "mydatepicker" doesn't. It has no `i` flag, so the class must be in lower case before
 * the test.
 */
const DATE_PICKER_CLASS = /(^|[-_\s])(datepicker|datetimepicker|daterangepicker)($|[-_\s])/;

/** The attributes as the texts show them: with format hints for date-like inputs and without what says nothing. */
export function normalizedAttributeSourceFor(node: Pick<SnapshotNode, 'tag' | 'attributes'>): AttributeMap {
  // A copy, because the lines below add and delete keys while the node keeps its own attributes.
  const attributes = { ...node.attributes };
  const type = (attributes.type ?? '').toLowerCase();
  if (node.tag === 'input') addFormatHints(attributes, type);
  // A type that repeats the tag adds nothing, as in a button of type "button".
  if (attributes.type !== undefined && type === node.tag) delete attributes.type;
  if (attributes.invalid?.toLowerCase() === 'false') delete attributes.invalid;
  // An empty `required` stays, since in HTML the mere presence of the attribute switches it on.
  if (['false', '0', 'no'].includes(attributes.required?.toLowerCase() ?? '')) delete attributes.required;
  if (attributes.expanded !== undefined) delete attributes['aria-expanded'];
  return attributes;
}

function addFormatHints(attributes: AttributeMap, type: string): void {
  const addFormat = (format: string) => {
    // `||=` fills only what is missing or empty, so a format or placeholder from the page wins
    // over the hint.
    attributes.format ||= format;
    attributes.placeholder ||= format;
  };
  const pattern = DATE_PATTERNS.get(type);
  if (pattern) {
    addFormat(pattern);
  } else if (type === 'tel') {
    // A page with its own `pattern` gets no sample number, as the sample could contradict that
    // pattern.
    if (!attributes.pattern) attributes.placeholder ||= '123-456-7890';
  } else if (type === 'text' || !type) {
    const popup = attributes['uib-datepicker-popup'];
    if (popup) {
      // `expected_format` is set in any case, while `format` keeps a value from the page and the
      // placeholder is left alone.
      attributes.expected_format = popup;
      attributes.format ||= popup;
    } else if (
      attributes['data-datepicker'] !== undefined ||
      DATE_PICKER_CLASS.test((attributes.class ?? '').toLowerCase())
    ) {
      addFormat(attributes['data-date-format'] || 'mm/dd/yyyy');
    }
  }
}

/** Appends to `out` until it holds 8 texts. */
export function optionTextsFrom(node: SnapshotNode, out: string[] = []): string[] {
  for (const option of optionsIn(node)) {
    // Counts what `out` held on entry too, so several nodes can share one list and one limit.
    // Options without text take no place.
    if (out.length >= MAX_OPTION_TEXTS) break;
    const text = optionText(option);
    if (text) out.push(text);
  }
  return out;
}

/**
 * Gives the first chosen option even if several are chosen, else the first option of the list.
 * Empty for other tags and for a select without options.
 */
export function selectedOptionTextFrom(node: SnapshotNode): string {
  if (node.tag !== 'select') return '';
  let first: SnapshotNode | undefined;
  for (const option of optionsIn(node)) {
    // "false" comes from the accessibility tree, which says it of every option that is not chosen.
    if ((option.attributes.selected ?? 'false') !== 'false') return optionText(option);
    first ??= option;
  }
  return first ? optionText(first) : '';
}

/** In document order. The options of a select inside belong to that one: this keeps all selects together linear. */
function* optionsIn(node: SnapshotNode): Generator<SnapshotNode> {
  // An explicit stack instead of recursion, so that depth can't overflow the call stack. Children
  // go on in reverse: A, B, C are pushed as C, B, A and come off as A, B, C.
  const open = [node];
  for (let item = open.pop(); item; item = open.pop()) {
    if (item.nodeType === 1 && item.tag === 'option') yield item;
    if (item !== node && item.tag === 'select') continue;
    for (let at = item.children.length - 1; at >= 0; at--) open.push(item.children[at]!);
  }
}

/** What the page shows of an option, by which it is chosen: its own `text` may be the value that the form sends. */
function optionText(option: SnapshotNode): string {
  // Reads only the direct children, joined before white space is folded, so that the cut at 80
  // units applies to the whole label.
  const shown = compact(option.children.map((child) => child.rawText).join(''), MAX_OPTION_TEXT);
  return shown || compact(option.text || option.attributes.value, MAX_OPTION_TEXT);
}

/**
 * These four objects are shared by the results for all audio and video nodes, so a caller must not
 * change them.
 */
const PLAY_BUTTON: CompoundComponent = { role: 'button', name: 'Play/Pause' };
const PROGRESS: CompoundComponent = { role: 'slider', name: 'Progress', valuemin: 0, valuemax: 100 };
const MUTE_BUTTON: CompoundComponent = { role: 'button', name: 'Mute' };
const VOLUME: CompoundComponent = { role: 'slider', name: 'Volume', valuemin: 0, valuemax: 100 };

/** The parts that a native control offers and the page's tree does not show. */
export function compoundComponentsFor(node: SnapshotNode): CompoundComponent[] {
  if (node.nodeType !== 1) return [];
  switch (node.tag) {
    case 'input':
      return inputComponents(node.attributes);
    case 'select': {
      const options = optionTextsFrom(node);
      // An empty chosen text becomes null, which `componentText` leaves out. With Red and a chosen
      // Green, the second part is written as
      // (name=Options,role=listbox,current=Green,count=2,options=Red|Green).
      return [
        { role: 'button', name: 'Dropdown Toggle' },
        {
          role: 'listbox',
          name: 'Options',
          valuenow: selectedOptionTextFrom(node) || null,
          optionsCount: options.length,
          firstOptions: options.slice(0, OPTIONS_IN_COMPONENT),
        },
      ];
    }
    case 'details':
      return [
        { role: 'button', name: 'Toggle Disclosure' },
        { role: 'region', name: 'Content Area' },
      ];
    case 'audio':
      return [PLAY_BUTTON, PROGRESS, MUTE_BUTTON, VOLUME];
    case 'video':
      return [PLAY_BUTTON, PROGRESS, MUTE_BUTTON, VOLUME, { role: 'button', name: 'Fullscreen' }];
    default:
      return [];
  }
}

function inputComponents(attributes: AttributeMap): CompoundComponent[] {
  // Empty attributes become null and so vanish from the text. The value "0" is a non-empty string
  // and survives.
  const min = attributes.min || null;
  const max = attributes.max || null;
  const value = attributes.value || null;
  switch (attributes.type?.toLowerCase()) {
    case 'range':
      // The fallbacks 0 and 100 are the bounds that HTML gives a range input without its own.
      return [{ role: 'slider', name: 'Value', valuemin: min || '0', valuemax: max || '100', valuenow: value }];
    case 'number':
      return [
        { role: 'button', name: 'Increment' },
        { role: 'button', name: 'Decrement' },
        { role: 'textbox', name: 'Value', valuemin: min, valuemax: max, valuenow: value },
      ];
    case 'color':
      return [
        { role: 'textbox', name: 'Hex Value', valuenow: value },
        { role: 'button', name: 'Color Picker' },
      ];
    case 'file':
      return [
        { role: 'button', name: 'Browse Files' },
        {
          role: 'textbox',
          name: attributes.multiple === undefined ? 'File Selected' : 'Files Selected',
          valuenow: value || 'None',
        },
      ];
    default:
      return [];
  }
}

/** Empty, or the attribute `compound_components` with all parts in one JSON string. */
export function formatCompoundComponents(components: readonly CompoundComponent[] = []): string {
  // Components that yield no text are dropped before joining. `JSON.stringify` then escapes quotes
  // inside names and option texts, so they can't end the attribute early.
  const texts = components.map(componentText).filter(Boolean);
  return texts.length ? `compound_components=${JSON.stringify(texts.join(','))}` : '';
}

function componentText(component: CompoundComponent): string {
  const { name, role, valuemin, valuemax, valuenow, optionsCount, firstOptions } = component;
  const parts = [name && `name=${name}`, role && `role=${role}`];
  const values = { min: valuemin, max: valuemax, current: valuenow, count: optionsCount };
  for (const [label, value] of Object.entries(values)) {
    // Compares with undefined and null instead of testing for truth, so that a zero is kept:
    // `PROGRESS` gives (name=Progress,role=slider,min=0,max=100).
    if (value !== undefined && value !== null) parts.push(`${label}=${value}`);
  }
  if (firstOptions?.length) parts.push(`options=${firstOptions.join('|')}`);
  const shown = parts.filter(Boolean);
  return shown.length ? `(${shown.join(',')})` : '';
}
