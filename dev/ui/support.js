import { element } from './dom.js';
import { diagnosticsPanel } from './support/diagnostics.js';
import { messagePanel } from './support/message.js';

/** What the user tells the people who can mend Quor. */
export function supportView() {
  const diagnostics = diagnosticsPanel();
  return {
    element: element('section', { className: 'support' }, diagnostics.element, messagePanel()),
    onShow: diagnostics.onShow,
    onHide: diagnostics.onHide,
  };
}
