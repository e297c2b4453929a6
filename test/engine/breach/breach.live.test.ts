/*
 * Runs the breach briefly with a fixed seed, its moves limited to popups and closing.
 */
import { test } from 'node:test';
import { breach } from './breach.js';

const POPUPS = ['filledPopup', 'fetchingPopup', 'writtenPopup', 'workingPopup', 'sharingPopup'];

test('nothing that popups ask for goes unasked, whether they are refused, closed or kept', () => {
  return breach({ seed: 1, requests: 40, only: [...POPUPS, 'close'] });
});
