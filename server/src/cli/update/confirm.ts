import { setTimeout as wait } from 'node:timers/promises';
import { fields, parseJson } from '@norv/shared/json';
import { run } from '#base/processes/run-program.ts';
import type { Installation } from '#services/installation/record.ts';
import { Api } from '../api.ts';
import { exchange } from '../http.ts';
import { dockerBin } from '../programs.ts';

const ANSWER_MS = 2000;
const PAUSE_MS = 1500;
const STEADY_MS = 10_000;

/** Resolves when the installation's service runs with this version, and rejects if it does not. */
export async function confirmVersion(
  installation: Installation,
  version: string,
  interrupted?: AbortSignal,
): Promise<void> {
  if (installation.kind === 'relay') return confirmGuard(version);
  await waitForVersion(installation, version, interrupted);
}

async function waitForVersion(
  installation: Installation,
  version: string,
  interrupted?: AbortSignal,
): Promise<void> {
  const seconds = installation.kind === 'server' ? 180 : 60;
  const health = `${new Api(installation).base}/api/health`;
  for (const limit = Date.now() + seconds * 1000; Date.now() < limit; await wait(PAUSE_MS)) {
    interrupted?.throwIfAborted();
    const answer = await exchange(health, { timeoutMs: ANSWER_MS }).catch(() => null);
    if (answer?.status === 200 && fields(parseJson(answer.body)).version === version) return;
  }
  throw new Error(`norvd meldet sich nach ${seconds} s nicht mit ${version}`);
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
