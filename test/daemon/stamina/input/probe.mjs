/**
 * Loaded into the daemon before its own code, with `--expose-gc`. On SIGUSR2 it prints what the process holds on to.
 * And it keeps the daemon off the network, whatever address a request talks it into.
 */
import { readdirSync } from 'node:fs';
import { Socket } from 'node:net';

process.on('SIGUSR2', () => {
  // Buffers go only in the second pass.
  globalThis.gc?.();
  globalThis.gc?.();
  const { heapUsed, external } = process.memoryUsage();
  const held = {
    bytes: heapUsed + external,
    files: readdirSync('/dev/fd').length,
    timers: process.getActiveResourcesInfo().filter((kind) => kind === 'Timeout').length,
  };
  process.stdout.write(`held ${JSON.stringify(held)}\n`);
});

Socket.prototype.connect = new Proxy(Socket.prototype.connect, {
  apply(connect, socket, args) {
    const [{ port }] = args.flat();
    if (String(port) === process.env.NORV_PORT) return Reflect.apply(connect, socket, args);
    process.nextTick(() => socket.destroy(new Error('No network in this test')));
    return socket;
  },
});
