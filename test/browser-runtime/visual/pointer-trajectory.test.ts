/*
 * Checks the path, pace and ending of the pointer's travels by recording each move sent to the
 * client and each pause asked for. The pauses return at once and every move fails after it is
 * recorded, so all tests also show that a failed move does not end a travel.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { WorkbenchEntry } from '../../../src/browser-runtime/index.js';
import { ElectronBrowserRuntime } from '../../../src/browser-runtime/index.js';

let runtime: ElectronBrowserRuntime;
let entry: WorkbenchEntry;
let moves: { x: number; y: number; button?: string }[];
let pauses: number[];
let metrics: object;

beforeEach(() => {
  runtime = new ElectronBrowserRuntime();
  moves = [];
  pauses = [];
  metrics = { cssVisualViewport: { clientWidth: 1024, clientHeight: 768 } };
  // Keeps the length of the pause but does not wait.
  runtime._sleep = async (ms) => {
    pauses.push(ms!);
  };
  const send = async (method: string, params: (typeof moves)[0]) => {
    if (method === 'Page.getLayoutMetrics') return metrics;
    moves.push(params);
    throw new Error('not delivered');
  };
  entry = { id: 's', client: { send } } as unknown as WorkbenchEntry;
});

const near = (point: { x: number; y: number }, x: number, y: number) =>
  assert.ok(Math.hypot(point.x - x, point.y - y) < 0.002, `${point.x}, ${point.y} is not ${x}, ${y}`);

test('the pointer travels on a bowed path, slowly at both ends, whether or not its moves arrive', async () => {
  Object.assign(entry, { _lastMouseX: 100, _lastMouseY: 100 });
  runtime.cursorGlideMaxMs = 800;
  await runtime._humanMouseTrajectory(entry, 500, 400, undefined, 'left');
  assert.equal(moves.length, 10);
  // The straight way is 500 pixels long. This move has come 4.3 along it and 7.5 to its side, the
  // fifth is at 250 and 24.6 to the side, and the last is almost on the target.
  near(moves[0]!, 98.917, 108.577);
  near(moves[4]!, 285.233, 269.689);
  near(moves[9]!, 499.904, 400.128);
  assert.equal(moves[0]!.button, 'left');
  // No pause follows the last of the ten moves.
  assert.deepEqual([pauses.length, Math.round(pauses[0]! * 10)], [9, 543]);
  // The exact target is remembered, not the last bowed point.
  assert.deepEqual([entry._lastMouseX, entry._lastMouseY], [500, 400]);
});

test('a first travel starts in the middle of the viewport, and none leaves it at the top or left', async () => {
  await runtime._humanMouseTrajectory(entry, -50, Number.NaN);
  // The middle of 1024 by 768 is 512, 384.
  assert.ok(Math.abs(moves[0]!.x - 512) < 20 && Math.abs(moves[0]!.y - 384) < 20);
  assert.ok(moves.every(({ x, y }) => x >= 0 && y >= 0));
  metrics = {};
  // Forgets the last position, so that the viewport is asked again; without its size, 640, 360
  // serves.
  Object.assign(entry, { _lastMouseX: undefined });
  assert.deepEqual(await runtime._lastMousePoint(entry), { x: 640, y: 360 });
});

test('only the guard ends a travel, before the next move', async () => {
  const taken = new Error('taken over');
  const guard = () => {
    if (moves.length) throw taken;
  };
  await assert.rejects(runtime._humanMouseTrajectory(entry, 500, 400, undefined, null, guard), taken);
  assert.equal(moves.length, 1);
  moves.length = 0;
  // Without trajectories nothing is sent and the target is only remembered. The guard stays quiet
  // because moves is empty.
  runtime.mouseTrajectory = false;
  await runtime._humanMouseTrajectory(entry, 7, 8, undefined, null, guard);
  assert.deepEqual([moves.length, entry._lastMouseX, entry._lastMouseY], [0, 7, 8]);
});
