import { unavailable } from './bridge/index.js';

/** Members of the page's bridge whose part of the shell is still to come. */
export const requestsNotBuiltYet = {
  ...unavailable('Updates are not available in this build.', ['quor:updates:check', 'quor:updates:apply']),
  ...unavailable('Sending diagnostics is not available in this build.', [
    'quor:support-diagnostics:list',
    'quor:support-diagnostics:capture-renderer-error',
    'quor:support-diagnostics:create-manual',
    'quor:support-diagnostics:preview',
    'quor:support-diagnostics:submit',
    'quor:support-diagnostics:dismiss',
    'quor:support-diagnostics:status',
    'quor:support-diagnostics:retry',
    'quor:support-diagnostics:discard',
  ]),
  ...unavailable('Support attachments are not available in this build.', [
    'quor:support-attachments:pick',
    'quor:support-attachments:preview',
    'quor:support-attachments:remove',
    'quor:support-attachments:enqueue',
    'quor:support-attachments:discard-message',
  ]),
};
