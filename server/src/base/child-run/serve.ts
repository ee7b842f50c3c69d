/** The child's side of the runner. An entry imports this file, and nothing that leads to the engine or the store. */
import { writeFileSync, writeSync } from 'node:fs';
import { serialize } from 'node:v8';
import { errorCode } from '@norv/shared/errors';
import { ANSWER_FD, frameHeader } from './frame.ts';
import { depthWithin } from './shape.ts';
import { startWatchdog, WATCHDOG_BODY } from './watchdog.ts';

/**
 * Runs the whole life of a child: waits for the input, writes what `handle` returns as the answer, and exits. `handle`
 * catches its own errors and reports them in its answer. An answer deeper than `depth` is replaced by `{ error }`.
 */
export function serveChild<Input>(handle: (input: Input) => unknown, depth = 16): void {
  if (!process.send) {
    console.error('Ohne Verbindung zu norvd gestartet (fork mit ipc erwartet).');
    process.exit(2);
  }
  raiseOomScore();
  // Once the channel is closed, only this timer keeps the process alive while the handler waits for a promise.
  setInterval(() => {}, 60_000);

  let hasInput = false;
  process.on('disconnect', () => {
    if (!hasInput) process.exit(0);
  });
  process.once('message', (input: Input) => {
    hasInput = true;
    void answer(() => handle(input), depth);
  });
  startWatchdog(WATCHDOG_BODY, () => {
    // The channel may have closed while the entry was loading, before the listener above existed.
    if (!process.connected) process.exit(0);
    process.send?.({ ready: true });
  });
}

/** Under memory pressure the kernel should kill this child rather than the daemon. */
export function raiseOomScore(): void {
  if (process.platform !== 'linux') return;
  try {
    writeFileSync('/proc/self/oom_score_adj', '1000');
  } catch {
    // The child works without it.
  }
}

async function answer(compute: () => unknown, depth: number): Promise<never> {
  try {
    const payload = encode(await compute(), depth);
    writeAll(frameHeader(payload.length));
    writeAll(payload);
  } catch (error) {
    console.error(error);
    process.exit(1);
  }
  process.exit(0);
}

function encode(out: unknown, depth: number): Buffer {
  try {
    return serialize(depthWithin(out, depth) ? out : { error: 'Antwort zu tief verschachtelt.' });
  } catch {
    return serialize({ error: 'Antwort nicht übertragbar.' });
  }
}

/** The answer pipe is a socket, which may take only a part of the bytes, or none while it is full. */
function writeAll(bytes: Buffer): void {
  for (let offset = 0; offset < bytes.length; ) {
    try {
      offset += writeSync(ANSWER_FD, bytes, offset);
    } catch (error) {
      if (errorCode(error) !== 'EAGAIN') throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1);
    }
  }
}
