/** The parts that runs and one-time containers share: the docker client's environment, and cancelling in steps. */

import { childEnv } from '#base/processes/child-env.ts';
import type { RuntimeProcess } from '#runtime/adapter.ts';
import type { TargetProcess } from '../manager/docker.ts';

/** The time limit of a docker call that only sends a signal. */
export const SIGNAL_MS = 10_000;

/** One step of cancelling: a command that never rejects, and the time that the process then gets to end. */
export interface CancelStep {
  send(): Promise<unknown>;
  waitMs: number;
}

/** The daemon's values of the named variables, without those that are unset or empty. */
export function daemonEnv(names: string[]): Record<string, string> {
  const env = childEnv();
  return Object.fromEntries(names.flatMap((name) => (env[name] ? [[name, env[name]]] : [])));
}

/** `-e NAME` without a value makes docker take the value from its own environment, which no process list shows. */
export function variableFlags(variables: Record<string, string>): string[] {
  return Object.keys(variables).flatMap((name) => ['-e', name]);
}

/**
 * Adds `cancel` to a docker client. `cancel` takes the steps in order until the client has ended, kills the client if
 * none worked, and then calls `afterwards`. A second call, or one after the end, does nothing.
 */
export function withCancelLadder(
  client: TargetProcess,
  steps: CancelStep[],
  afterwards?: () => Promise<void>,
): RuntimeProcess {
  let hasEnded = false;
  let isCancelled = false;
  let endWait = () => {};
  const onEnd = () => {
    hasEnded = true;
    endWait();
  };
  client.on('close', onEnd);
  client.on('error', onEnd);

  const runSteps = async () => {
    for (const { send, waitMs } of steps) {
      await send();
      if (hasEnded) return;
      await new Promise<void>((resolve) => {
        endWait = resolve;
        setTimeout(resolve, waitMs).unref();
      });
      if (hasEnded) return;
    }
    client.kill('SIGKILL');
  };
  const cancel = () => {
    if (hasEnded || isCancelled) return;
    isCancelled = true;
    // The command has not started in the container yet, so there is no process to signal.
    if (client.endBeforeStart?.()) return;
    void runSteps().then(afterwards);
  };
  return Object.assign(client, { cancel });
}
