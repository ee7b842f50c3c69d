import type { WebSocket } from 'ws';

export interface SilenceLimits {
  pingMs: number;
  /** How long a socket may be silent. */
  silenceMs: number;
  /**
   * The speed of the slowest usable connection. The other side can answer a ping only after it has received all data
   * that was sent before, so the silence may last as much longer as the unsent data takes at this speed.
   */
  slowestBytesPerMs?: number;
  /** Called after the socket was ended. */
  onSilent?: () => void;
}

/**
 * Ends a socket when nothing has come from the other side for a while: a machine that sleeps or has changed its network
 * never closes its connections. Every byte counts, also that of an unfinished message. Returns a function that stops
 * the check, which also ends when the socket closes.
 */
export function endSilentSocket(
  socket: WebSocket,
  bytesRead: () => number,
  { pingMs, silenceMs, slowestBytesPerMs = 256, onSilent }: SilenceLimits,
): () => void {
  let heard = { bytes: bytesRead(), at: performance.now() };
  let last: NodeJS.Timeout | undefined;
  const check = () => {
    const bytes = bytesRead();
    const now = performance.now();
    if (bytes !== heard.bytes) heard = { bytes, at: now };
    const leftMs = heard.at + silenceMs + socket.bufferedAmount / slowestBytesPerMs - now;
    clearTimeout(last);
    if (leftMs <= 0) {
      stop();
      socket.terminate();
      onSilent?.();
      return;
    }
    socket.ping();
    if (leftMs < pingMs) last = setTimeout(check, Math.ceil(leftMs)).unref();
  };
  const pings = setInterval(check, pingMs).unref();
  const stop = () => {
    clearInterval(pings);
    clearTimeout(last);
  };
  // The next check would notice these bytes up to `pingMs` too late.
  const hear = () => {
    heard = { bytes: bytesRead(), at: performance.now() };
  };
  socket.on('pong', hear);
  socket.on('message', hear);
  socket.once('close', stop);
  return stop;
}
