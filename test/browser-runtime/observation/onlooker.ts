import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { time } from '../../bench/time.js';

export interface Look {
  url: string;
  token: string;
  id: string;
}

export interface Seen {
  status: number | undefined;
  /** Ms. */
  took: number;
}

/** Asks the shell for observations from a process of its own, as the agent's backend does. */
process.on('message', async ({ url, token, id }: Look) => {
  const headers = { Authorization: `Bearer ${token}` };
  let status: number | undefined;
  const took = await time(async () => {
    const asked = request(url, { method: 'POST', headers }).end(JSON.stringify({ action: 'observe', id }));
    const [answer] = (await once(asked, 'response')) as [IncomingMessage];
    await once(answer.resume(), 'end');
    status = answer.statusCode;
  });
  process.send!({ status, took } satisfies Seen);
});
