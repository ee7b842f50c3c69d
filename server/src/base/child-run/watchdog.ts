/**
 * Ends a child whose daemon has died. The time limit lives in the daemon and the message channel is closed during the
 * computation, so nothing else would stop a child that loops.
 */
import { Worker } from 'node:worker_threads';

const WATCHDOG_MS = 250;
/** The child's exit code when its watchdog does not start. */
const WATCHDOG_FAILED = 70;

/** The code of the watchdog's thread. An orphan gets a new parent, and `process.ppid` always tells the current one. */
export const WATCHDOG_BODY = `
const { parentPort, workerData } = require('node:worker_threads');
setInterval(() => {
  if (process.ppid !== workerData.parentPid) process.kill(process.pid, 'SIGKILL');
}, ${WATCHDOG_MS});
parentPort.postMessage('armed');
`;

/**
 * Runs `body` in a thread that does not keep the process alive, and calls `onArmed` at its first message. If the
 * thread fails before that, the process exits, because a child must never compute unwatched.
 */
export function startWatchdog(body: string, onArmed: () => void): void {
  let armed = false;
  const onFailure = () => {
    if (!armed) process.exit(WATCHDOG_FAILED);
  };
  try {
    // The parent's id is taken here, so that a parent that dies while the thread starts is noticed too.
    const thread = new Worker(body, { eval: true, execArgv: [], workerData: { parentPid: process.ppid } });
    thread.on('error', onFailure).on('exit', onFailure);
    thread.once('message', () => {
      armed = true;
      thread.unref();
      onArmed();
    });
  } catch {
    onFailure();
  }
}
