import assert from 'node:assert/strict';
import { test } from 'node:test';
import { networkErrorName, networkErrorNumber } from '../../../../src/engine/chromium/protocol/network-errors.js';

test('error texts of the protocol get their name and number', () => {
  const cases: [text: string, name: string, number: number][] = [
    ['net::ERR_ABORTED', 'ERR_ABORTED', -3],
    ['net::ERR_BLOCKED_BY_CLIENT', 'ERR_BLOCKED_BY_CLIENT', -20],
    ['ERR_NAME_NOT_RESOLVED', 'ERR_NAME_NOT_RESOLVED', -105],
    ['net::ERR_INVALID_URL', 'ERR_INVALID_URL', -300],
    ['net::ERR_HTTP_RESPONSE_CODE_FAILURE', 'ERR_HTTP_RESPONSE_CODE_FAILURE', -379],
    ['net::ERR_NOT_INVENTED_YET', 'ERR_NOT_INVENTED_YET', -2],
    ['constructor', 'constructor', -2],
  ];
  for (const [text, name, number] of cases) {
    assert.deepEqual([networkErrorName(text), networkErrorNumber(text)], [name, number]);
  }
});
