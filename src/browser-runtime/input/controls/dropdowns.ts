/*
 * Lists and chooses the options of dropdowns, both native select elements and ones that a page has
 * built. The source builders gather page functions into one text, from which an operation picks
 * its entry function by name and has it called on the element. Each operation first gets the
 * entry, the element and a permission check from the runtime, and runs that check right before it
 * calls into the page. A successful choice clears the selector map and emits an event; listing
 * does neither.
 */
import { definedFunction, definitionsText } from '../../../base/page-script.js';
import { textOf } from '../../../base/text.js';
import { EVENT_TYPES } from '../../events/event-types.js';
import { BrowserRuntimeError } from '../../runtime-error.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import {
  type DropdownChoice,
  quorDropdownClose,
  quorDropdownOptions,
  quorFindDropdown,
  quorInspectDropdown,
  quorInspectDropdownAfterOpen,
  quorMatchOption,
  quorOpenDropdown,
  quorPress,
  quorPressKey,
  quorSelectDropdownOption,
  quorSelectDropdownOptionWithRetry,
  quorSelectNativeOption,
  quorShownLists,
  quorWaitFor,
} from './dropdown.page.js';

type Params = Record<string, unknown>;

/** How long options may take to come. */
const LATE_OPTIONS_MS = 2000;

/**
 * Page functions reach one another by name inside the page, so a helper that one of them comes to
 * need must join the set that is sent.
 */
const SHARED = [
  quorShownLists,
  quorFindDropdown,
  quorDropdownOptions,
  quorPress,
  quorPressKey,
  quorOpenDropdown,
  quorWaitFor,
  quorDropdownClose,
];

export const dropdownOperations = {
  _dropdownInspectorSource(): string {
    return definitionsText(...SHARED, quorInspectDropdown, quorInspectDropdownAfterOpen);
  },

  _customDropdownSelectSource(): string {
    const own = [quorMatchOption, quorSelectDropdownOption, quorSelectDropdownOptionWithRetry];
    return definitionsText(...SHARED, ...own);
  },

  // Built without SHARED: of its functions, only quorDropdownOptions and quorWaitFor go along
  // here.
  _nativeSelectSource(): string {
    return definitionsText(quorDropdownOptions, quorMatchOption, quorWaitFor, quorSelectNativeOption);
  },

  /** What a list offers, the browser's own or one that the page has built. */
  async dropdownOptions(tabId: string, params: Params = {}) {
    const { entry, element, assertAllowed } = await this._elementForInput(tabId, params, 'dropdownOptions');
    const source = this._dropdownInspectorSource();
    const inspect = definedFunction<typeof quorInspectDropdownAfterOpen>(source, 'quorInspectDropdownAfterOpen');
    assertAllowed();
    const inspection = await this._callForInput(entry, element, 'dropdownOptions', inspect, [LATE_OPTIONS_MS]);
    if (!inspection.ok) throw new Error(`Element index ${element.index} offers no options: ${inspection.error}`);
    return inspection;
  },

  /** Chooses an option by its text. In a list that takes several, those that were chosen before stay. */
  async select(tabId: string, params: Params = {}) {
    const { entry, element, assertAllowed } = await this._elementForInput(tabId, params, 'select');
    // The tag is compared in lower case, so SELECT counts too. Another tag takes the native path
    // when the element's capabilities mark it selectable.
    const isNative = element.tag.toLowerCase() === 'select' || element.capabilities?.selectable;
    const choose = isNative
      ? definedFunction<typeof quorSelectNativeOption>(this._nativeSelectSource(), 'quorSelectNativeOption')
      : definedFunction<typeof quorSelectDropdownOptionWithRetry>(
          this._customDropdownSelectSource(),
          'quorSelectDropdownOptionWithRetry',
        );
    const wanted = textOf(params.text);
    assertAllowed();
    const choice = await this._callForInput(entry, element, 'select', choose, [wanted, LATE_OPTIONS_MS]);
    if (!choice.ok) throw this._goneElementError(choiceError(choice, wanted, element.index), element, 'select');
    // Node id and type appear only when there is one: spreading false adds no key, and
    // Number(undefined) is NaN, which is not above 0.
    const result = {
      selected: element.index,
      ...(Number(element.backendNodeId) > 0 && { backendNodeId: element.backendNodeId }),
      value: choice.value,
      text: choice.text,
      ...(choice.type && { type: choice.type }),
    };
    // Reached only after a successful choice, and cleared before the event goes out.
    entry.selectorMap.clear('select');
    this.eventBus.emit(EVENT_TYPES.ACTION_COMPLETED, { id: entry.id, action: 'select', result });
    return result;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type DropdownOperations = typeof dropdownOperations;

/**
 * The two texts compared here must equal what the page functions report, or the failure falls
 * through to a plain Error that carries neither code nor options.
 */
function choiceError(choice: DropdownChoice & { ok: false }, wanted: string, index: number): Error {
  const { error, options } = choice;
  const details = { action: 'select', index, options };
  if (error === 'option not found') {
    const message = `Element index ${index} has no option "${wanted}".`;
    return new BrowserRuntimeError('DROPDOWN_OPTION_NOT_FOUND', message, { details });
  }
  if (error === 'option is disabled') {
    const message = `The option "${wanted}" of element index ${index} is disabled.`;
    return new BrowserRuntimeError('DROPDOWN_OPTION_DISABLED', message, { details: { ...details, text: wanted } });
  }
  return new Error(error);
}
