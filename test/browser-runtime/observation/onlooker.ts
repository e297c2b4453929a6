import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';

export interface Look {
  url: string;
  token: string;
  id: string;
}

/** Asks the shell for observations from a process of its own, as the agent's backend does. */
process.on('message', async ({ url, token, id }: Look) => {
  const headers = { Authorization: `Bearer ${token}` };
  const asked = request(url, { method: 'POST', headers }).end(JSON.stringify({ action: 'observe', id }));
  const [answer] = (await once(asked, 'response')) as [IncomingMessage];
  await once(answer.resume(), 'end');
  process.send!(answer.statusCode);
});
