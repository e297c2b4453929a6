/*
 * Plays sixty random steps over five desks, with a fresh seed each run.
 */
import { test } from 'node:test';
import { browse } from './day.js';

test('an hour of browsing goes as its list of steps says', () => {
  return browse({ seed: Math.floor(Math.random() * 2 ** 31), steps: 60, desks: 5 });
});
