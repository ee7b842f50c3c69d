/**
 * Loaded into the daemon before its own code, with `--expose-gc`. On SIGUSR2 it prints what the process holds on to.
 * It also prints a line whenever the event loop was held for a second of processor time.
 */
import { subscribe } from 'node:diagnostics_channel';
import { readdirSync } from 'node:fs';

const STALL_MS = 1000;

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
  lastTick = clocks();
  process.stdout.write(`held ${JSON.stringify(held)}\n`);
});

/** Empty during start-up, which may take as long as it needs. */
let lastRequest = '';
let lastTick = clocks();

subscribe('http.server.request.start', (message) => {
  const { request } = /** @type {{ request: import('node:http').IncomingMessage }} */ (message);
  checkStall();
  lastRequest = `${request.method} ${request.url?.split('?')[0]?.slice(0, 100)}`;
});

setInterval(checkStall, 20).unref();

/** Wall time alone grows on a busy machine, and processor time alone includes other threads: the smaller counts. */
function checkStall() {
  const now = clocks();
  const heldMs = Math.min(now.wallMs - lastTick.wallMs, now.processorMs - lastTick.processorMs);
  lastTick = now;
  if (lastRequest && heldMs >= STALL_MS) {
    process.stdout.write(`stalled for ${Math.round(heldMs)} ms after ${lastRequest}\n`);
  }
}

function clocks() {
  const { user, system } = process.cpuUsage();
  return { wallMs: performance.now(), processorMs: (user + system) / 1000 };
}
