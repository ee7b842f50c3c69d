import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:net';

/**
 * A free TCP port on this machine that no other caller gets until `release`. Between looking for a port and opening
 * it somebody else may do the same; so the UDP port of that number, which nobody needs, is held as the claim.
 * @returns {Promise<{ port: number, release: () => void }>}
 */
export async function reservePort() {
  for (;;) {
    // Below the range from which systems take the ports of outgoing connections.
    const port = 12_000 + Math.floor(Math.random() * 20_000);
    const claim = createSocket('udp4').unref();
    if (await opens(claim, () => claim.bind({ port, address: '127.0.0.1', exclusive: true }))) {
      const probe = createServer();
      if (await opens(probe, () => probe.listen(port, '127.0.0.1'))) {
        probe.close();
        await once(probe, 'close');
        return { port, release: () => claim.close() };
      }
      claim.close();
    }
  }
}

/**
 * @param {import('node:events').EventEmitter} socket
 * @param {() => void} open
 */
async function opens(socket, open) {
  const listening = once(socket, 'listening');
  open();
  return listening.then(
    () => true,
    () => false,
  );
}
