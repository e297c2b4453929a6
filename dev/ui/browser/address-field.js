import { element } from '../dom.js';

const SEARCH = 'https://duckduckgo.com/?q=';
/** Of the own machine or network, where hardly anything has a certificate. */
const NEAR = /^((.+\.)?localhost|\d+(\.\d+){3}|\[[\da-f:.]+\])$/i;
const DOMAIN = /.\.[^\d.][^.]*$/;

/** Shows where the page is, and takes the address of the next one. */
export function addressField({ onEnter }) {
  const field = element('input', {
    ariaLabel: 'Address',
    placeholder: 'Search, or type an address',
    spellcheck: false,
    autocomplete: 'off',
  });
  const form = element('form', {}, field);
  let tabId = null;
  let url = '';
  /** Where the page was sent; it keeps its old address until the new one answers. */
  let wanted = null;
  let isTyped = false;
  /** Resolves with the id of the tab that is being opened, which the field already belongs to. */
  let opening = null;
  const draw = () => {
    isTyped = false;
    field.value = wanted?.url ?? url;
    if (document.activeElement === field) field.select();
  };

  // A click into the field marks the whole address, a second one goes between its letters.
  let isEntered = false;
  field.addEventListener('focus', () => {
    isEntered = true;
    field.select();
  });
  field.addEventListener('click', () => {
    if (isEntered && field.selectionStart === field.selectionEnd) field.select();
    isEntered = false;
  });
  field.addEventListener('input', () => {
    isTyped = true;
  });
  field.addEventListener('blur', draw);
  field.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') draw();
  });
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    const text = field.value.trim();
    if (!text) return;
    const next = addressOf(text);
    const tab = opening ?? tabId;
    wanted = { url: next, isLoading: false };
    field.blur();
    onEnter(next, await tab);
  });

  return {
    element: form,
    show(state) {
      if (opening) return;
      const next = state.url === 'about:blank' ? '' : state.url;
      const isOtherTab = tabId !== null && tabId !== state.tabId;
      if (isOtherTab || next !== url || (wanted?.isLoading && !state.loading)) wanted = null;
      if (wanted && state.loading) wanted.isLoading = true;
      tabId = state.tabId;
      url = next;
      // What somebody is typing stays, but not for another tab.
      if (!isTyped || isOtherTab) draw();
    },
    focus: () => field.focus(),
    leave: () => field.blur(),
    /** Takes the address for a tab that is still to open; nobody waits for that before they type. */
    async awaitTab(opened) {
      opening = opened;
      tabId = null;
      url = '';
      wanted = null;
      draw();
      field.focus();
      try {
        await opened;
      } finally {
        if (opening === opened) opening = null;
      }
    },
    /** Offers an empty tab's next step, unless somebody has taken it or is typing elsewhere. */
    invite() {
      const isTyping = document.activeElement?.matches('input, textarea');
      if (!isTyping && !field.value) field.focus();
    },
  };
}

/** What somebody typed, as an address. Words that can't be one are searched for. */
function addressOf(text) {
  if (/^((https?|file):\/\/|(about|data|blob):)/i.test(text)) return text;
  const [, host = ''] = /^([^\s/?#:@[\]]+|\[[^\s\]]+\])(:\d+)?([/?#]|$)/.exec(text) ?? [];
  if (NEAR.test(host)) return `http://${text}`;
  if (DOMAIN.test(host)) return `https://${text}`;
  return SEARCH + encodeURIComponent(text);
}
