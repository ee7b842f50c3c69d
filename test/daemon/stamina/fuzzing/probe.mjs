/**
 * Loaded into the daemon before its own code, with `--expose-gc`. On SIGUSR2 it prints what the process holds on to.
 * It also prints a line whenever the event loop was blocked for a second of processor time.
 */
import { subscribe } from 'node:diagnostics_channel';
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

const STALL_MS = 1000;

// Only the daemon is watched. In each of its many children, this would take more processor time than their work.
delete process.env.NODE_OPTIONS;

process.on('SIGUSR2', () => {
  // Buffers are freed only by the second collection.
  globalThis.gc?.();
  globalThis.gc?.();
  const { heapUsed, external } = process.memoryUsage();
  const resources = {
    bytes: heapUsed + external,
    files: countOpenFiles(),
    timers: process.getActiveResourcesInfo().filter((kind) => kind === 'Timeout').length,
  };
  lastTick = processorMs();
  process.stdout.write(`resources ${JSON.stringify(resources)}\n`);
});

/**
 * Counts the open files without those of the thread that copies the write-ahead log. It starts when the log first becomes
 * long, which may be after the first count. Its event loop has four files, and SQLite keeps its handle of the database.
 */
function countOpenFiles() {
  const files = readdirSync('/dev/fd').map((name) => {
    try {
      return readlinkSync(`/dev/fd/${name}`);
    } catch {
      // This is the list itself, which is closed by now.
      return '';
    }
  });
  const hasThread = files.filter((file) => file.endsWith('/norv.db')).length > 1;
  return files.length - (hasThread ? 5 : 0);
}

/** The latest request. Empty during start-up, which may block the event loop for any time. */
let lastRequest = '';
let lastTick = processorMs();

subscribe('http.server.request.start', (message) => {
  const { request } = /** @type {{ request: import('node:http').IncomingMessage }} */ (message);
  checkStall();
  lastRequest = `${request.method} ${request.url?.split('?')[0]?.slice(0, 100)}`;
});

setInterval(checkStall, 20).unref();

function checkStall() {
  const now = processorMs();
  const blockedMs = now - lastTick;
  lastTick = now;
  if (lastRequest && blockedMs >= STALL_MS)
    process.stdout.write(`stalled for ${blockedMs} ms after ${lastRequest}\n`);
}

/**
 * The processor time of the event loop's own thread, without the kernel's. Wall time grows on a busy machine, and so does
 * what the kernel needs to start a dozen git processes. `process.cpuUsage` includes the threads of the compiler and the
 * garbage collector.
 */
function processorMs() {
  const stat = readFileSync('/proc/thread-self/stat', 'latin1');
  // The name in brackets is the second field and may contain spaces. The 14th is the time in ticks of 10 ms.
  return Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[11]) * 10;
}
