import { Agent, createServer, type RequestListener } from 'node:http';
import { type AddressInfo, createConnection, type TcpNetConnectOpts } from 'node:net';
import { onTestFinished, vi } from 'vitest';
import type { Resolver } from './lookup.ts';

/** Creates a resolver that returns these addresses for every name. */
export function resolvesTo(...addresses: string[]): Resolver {
  const found = addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }));
  return (_host, _options, answer) => setImmediate(answer, null, found);
}

/**
 * Simulates an internet with a single server: every address to which a connection resolves leads to it. Refused lookups
 * are still refused.
 */
export async function testInternet(
  listener: RequestListener,
): Promise<{ port: number; connections: () => number }> {
  let connections = 0;
  const server = createServer(listener).on('connection', () => connections++);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  const agent = Agent.prototype as unknown as { createConnection(options: TcpNetConnectOpts): unknown };
  const routed = vi.spyOn(agent, 'createConnection').mockImplementation((options) =>
    createConnection({
      ...options,
      lookup(host, how, answer) {
        if (!options.lookup) throw new Error('A connection looks names up without the guard');
        options.lookup(host, how, (error) => answer(error, [{ address: '127.0.0.1', family: 4 }]));
      },
    }),
  );
  onTestFinished(() => {
    routed.mockRestore();
    server.closeAllConnections();
    server.close();
  });
  return { port: (server.address() as AddressInfo).port, connections: () => connections };
}
