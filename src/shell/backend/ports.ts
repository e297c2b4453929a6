import { createServer, type Server } from 'node:net';

export const PORT_FLOOR = 9120;
export const PORT_CEILING = 9199;

export interface PortRange {
  floor: number;
  ceiling: number;
}

export interface PickedPort {
  port: number;
  /** Lets other shells look at the port again; by then the backend listens there or never will. */
  release(): void;
}

export async function isPortAvailable(port: number): Promise<boolean> {
  const server = await listen(port, '127.0.0.1').catch(() => null);
  if (!server) return false;
  await new Promise((resolve) => server.close(resolve));
  return true;
}

/** The lowest free loopback port of the range. */
export async function pickPort({ floor, ceiling }: PortRange): Promise<PickedPort> {
  for (let port = floor; port <= ceiling; port += 1) {
    const claim = await claimPort(port);
    if (!claim) continue;
    if (await isPortAvailable(port)) return { port, release: claim };
    claim();
  }
  throw new Error(`No free localhost port in ${floor}-${ceiling}`);
}

/**
 * Between the pick and the moment when the backend listens lies the start of an interpreter, and a second shell that
 * starts meanwhile would pick the same port. So a starting shell holds the port's number on a neighbouring loopback
 * address, where no backend listens. Null when another shell holds it.
 */
async function claimPort(port: number): Promise<(() => void) | null> {
  try {
    const server = await listen(port, '127.0.0.2');
    server.unref();
    return () => server.close();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return null;
    // macOS has no such address by default; the pick then stays unprotected.
    return () => {};
  }
}

function listen(port: number, host: string): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => socket.destroy());
    server.once('error', reject);
    server.listen({ port, host, exclusive: true }, () => resolve(server));
  });
}
