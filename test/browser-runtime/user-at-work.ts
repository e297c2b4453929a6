import assert from 'node:assert/strict';
import { actIn } from '../harness/person.js';
import type { Agent } from './agent.js';

/** Has the user type into the window's own page for as long as the agent works, and looks whether anything got lost. */
export async function whileUserTypes({ engine, state }: Agent, work: () => Promise<unknown>): Promise<void> {
  const window = state.window!;
  const ui = window.webContents;
  await ui.loadURL(
    'data:text/html,<textarea autofocus></textarea><script>moves = 0; onmousemove = () => { moves += 1 }</script>',
  );
  const person = actIn(window, engine.test);
  await person.move(40, 30);
  for (const isDown of [true, false]) await person.button(isDown);
  const moves = await ui.executeJavaScript('moves');
  let isAtWork = true;
  const working = work().finally(() => {
    isAtWork = false;
  });
  let typed = '';
  while (isAtWork) {
    const letter = 'abcdefghij'[typed.length % 10]!;
    await person.key(letter);
    typed += letter;
  }
  await working;
  assert.deepEqual(await ui.executeJavaScript('[document.querySelector("textarea").value, moves]'), [typed, moves]);
}
