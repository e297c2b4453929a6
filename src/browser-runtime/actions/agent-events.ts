import type { RuntimeEvent } from '../events/event-bus.js';
import { EVENT_TYPES } from '../events/event-types.js';

/** What of an event's facts the agent gets to see. Headers, bodies and raw protocol messages never are among them. */
const SHOWN_FACTS = [
  'id',
  'tabId',
  'previousTabId',
  'activeTabId',
  'url',
  'requestedUrl',
  'finalUrl',
  'title',
  'action',
  'index',
  'state',
  'active',
  'reason',
  'error',
  'errorCode',
  'errorDescription',
  'httpResponseCode',
  'isMainFrame',
  'inPage',
  'source',
  'kind',
  'done',
];

/** Flat records for the agent: an event's type and time, and some of its facts. */
export function projectEventsForAgent(events: readonly RuntimeEvent[]): Record<string, unknown>[] {
  return events
    .filter(({ type }) => type !== EVENT_TYPES.CDP_MESSAGE)
    .map(({ type, timestamp, payload }) => ({
      type,
      timestamp,
      ...Object.fromEntries(
        SHOWN_FACTS.map((fact) => [fact, payload[fact]]).filter(
          ([, value]) => value !== undefined && value !== null && typeof value !== 'object',
        ),
      ),
    }));
}
