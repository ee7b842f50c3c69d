/*
 * Holds up a setup until the daemon of the given installation answers through its API, and turns
 * two minutes without an answer into a CliError with the code D201.
 */
import type { Installation } from '#services/installation/record.ts';
import { Api } from '../api.ts';
import { CliError } from '../output.ts';
import { wait } from './dialog.ts';

const LIMIT_MS = 120_000;

/** Waits until the daemon answers. */
export async function waitUntilReady(installation: Installation): Promise<void> {
  const api = new Api(installation);
  await wait(
    'Warte auf norvd',
    async () => {
      if (await api.waitUntilRunning(LIMIT_MS)) return;
      throw new CliError('norvd ist nach 2 Minuten nicht erreichbar — norvd logs', 'D201');
    },
    { done: 'norvd antwortet', failed: 'norvd antwortet nicht' },
  );
}
