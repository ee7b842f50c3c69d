import { setTimeout as wait } from 'node:timers/promises';
import { fields, parseJson } from '@norv/shared/json';
import { run } from '#base/processes/run-program.ts';
import type { Installation } from '#services/installation/record.ts';
import { Api } from '../api.ts';
import { exchange } from '../http.ts';
import { info } from '../output.ts';
import { dockerBin } from '../programs.ts';

const ANSWER_MS = 2000;
const PAUSE_MS = 1500;
const STEADY_MS = 10_000;
/** How long a daemon may take until it answers after the machine has started. */
const START_MS = 30_000;

/** Resolves when the installation's service runs with this version, and rejects if it does not. */
export async function confirmVersion(
  installation: Installation,
  version: string,
  interrupted?: AbortSignal,
): Promise<void> {
  if (installation.kind === 'relay') return confirmGuard(version);
  await waitForVersion(installation, version, interrupted);
}

/** Whether the installation's service runs with this version. After a start of the machine, it may not answer yet. */
export async function runsVersion(installation: Installation, version: string): Promise<boolean> {
  if (installation.kind === 'relay') {
    return confirmGuard(version).then(
      () => true,
      () => false,
    );
  }
  let running = await runningVersion(installation);
  if (running === null) info(`Warte auf norvd, höchstens ${START_MS / 1000} s …`);
  for (const limit = Date.now() + START_MS; running === null && Date.now() < limit; ) {
    await wait(PAUSE_MS);
    running = await runningVersion(installation);
  }
  return running === version;
}

async function waitForVersion(
  installation: Installation,
  version: string,
  interrupted?: AbortSignal,
): Promise<void> {
  const seconds = installation.kind === 'server' ? 180 : 60;
  if ((await runningVersion(installation)) === version) return;
  info(`Warte auf norvd ${version}, höchstens ${seconds} s …`);
  for (const limit = Date.now() + seconds * 1000; Date.now() < limit; await wait(PAUSE_MS)) {
    interrupted?.throwIfAborted();
    if ((await runningVersion(installation)) === version) return;
  }
  throw new Error(`norvd meldet sich nach ${seconds} s nicht mit ${version}`);
}

/** The version of the daemon that answers, or null. */
async function runningVersion(installation: Installation): Promise<unknown> {
  const health = `${new Api(installation).base}/api/health`;
  const answer = await exchange(health, { timeoutMs: ANSWER_MS }).catch(() => null);
  return answer?.status === 200 ? fields(parseJson(answer.body)).version : null;
}

/** Checks a server that has only the relay. It has no API, but its guard must keep running. */
async function confirmGuard(version: string): Promise<void> {
  const before = await guardState();
  await wait(STEADY_MS);
  const after = await guardState();
  const [image, running] = after.split(' ');
  // The state contains the start time, so it changes if the guard is restarted again and again.
  if (before === after && running === 'true' && image?.endsWith(`:${version}`)) return;
  throw new Error(`der Wächter läuft nicht mit ${version}`);
}

async function guardState(): Promise<string> {
  const format = '{{.Config.Image}} {{.State.Running}} {{.State.StartedAt}}';
  return (await run(dockerBin(), ['inspect', '--format', format, 'norv-guard'])).out.trim();
}
