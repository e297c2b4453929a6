import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';

/** Work in pieces: it yields wherever something else may have its turn. */
export type Pieces<Result> = Generator<void, Result, void>;

/** Ms. What else the process does waits for as long at most. */
const LONGEST_TURN = 2.5;
/** The same while much memory is in use: each turn may be followed by some milliseconds in which V8 clears it. */
const LONGEST_TIDY_TURN = 1.5;

export function atOnce<Result>(work: Pieces<Result>): Result {
  let step = work.next();
  while (!step.done) step = work.next();
  return step.value;
}

/** Ms after work on a lot of memory. */
const TIDY_FOR = 10_000;
let tidying: NodeJS.Timeout | undefined;

/**
 * Has memory cleared for a while when there is half as much again, not several times as much: nothing else has its turn while
 * V8 gives back what a look at a large page has taken. Nor does it move together what is left, which takes 20 ms and more.
 * Smaller work would take twice the processor's time with it.
 */
export function clearMemoryOften(): void {
  clearTimeout(tidying);
  if (!tidying) {
    for (const flag of ['--heap-growing-percent=40', '--no-compact']) setFlagsFromString(flag);
  }
  tidying = setTimeout(() => {
    tidying = undefined;
    for (const flag of ['--heap-growing-percent=0', '--compact']) setFlagsFromString(flag);
  }, TIDY_FOR).unref();
}

/** Members of a list that are worked on at once. */
const PART = 128;

/** Does the work on a long list, some members at a time and only as far as the results are asked for. */
export function* partByPart<Member, Result>(list: Member[], work: (part: Member[]) => Result): Generator<Result> {
  for (let at = 0; at < list.length; at += PART) yield work(list.slice(at, at + PART));
}

export function* inParts<Member, Result>(list: Member[], work: (part: Member[]) => Result[]): Pieces<Result[]> {
  const results: Result[] = [];
  for (const part of partByPart(list, work)) {
    for (const result of part) results.push(result);
    yield;
  }
  return results;
}

let last: Promise<unknown> = Promise.resolve();
/** When what waits had its turn last, as far as is known here. */
let since = 0;

/** Lets all that waits have its turn. Those who call it at once go on one after the other, with others in between. */
export async function nextTurn(): Promise<void> {
  last = last.then(() => setImmediate());
  await last;
  since = performance.now();
}

function isLong(): boolean {
  return performance.now() - since >= (tidying ? LONGEST_TIDY_TURN : LONGEST_TURN);
}

/** As `nextTurn`, unless this turn has just begun: between pieces of work of which each may be long on a large page. */
export async function giveWay(): Promise<void> {
  if (isLong()) await nextTurn();
}

/** Does the work a little at a time. */
export async function inTurns<Result>(work: Pieces<Result>): Promise<Result> {
  for (let step = work.next(); ; step = work.next()) {
    // Also at the end: the next work may follow at once.
    if (isLong()) await nextTurn();
    if (step.done) return step.value;
  }
}
