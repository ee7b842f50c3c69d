import { setTimeout as pause } from 'node:timers/promises';
import { errorCode } from '@norv/shared/errors';
import { lacksCertificate } from '../doctor/domain.ts';
import { exchange } from '../http.ts';
import { wait } from './dialog.ts';

const ANSWER_MS = 5000;
const LIMIT_MS = 30_000;
const POLL_MS = 1000;
/** How long a restarted Caddy may take until it accepts connections. */
const START_MS = 5000;

/**
 * Waits until Caddy, which the setup has just restarted, accepts connections and has its first certificate. Otherwise
 * the checks that follow would report a failure.
 */
export async function waitForCertificate(domain: string): Promise<void> {
  const problem = () =>
    exchange(`https://${domain}/`, { timeoutMs: ANSWER_MS }).then(
      () => null,
      (error: unknown) => error,
    );
  let found = await problem();
  for (
    const limit = Date.now() + START_MS;
    errorCode(found) === 'ECONNREFUSED' && Date.now() < limit;
    found = await problem()
  ) {
    await pause(POLL_MS / 4);
  }
  if (!lacksCertificate(found)) return;
  const work = async () => {
    for (const limit = Date.now() + LIMIT_MS; lacksCertificate(await problem()); await pause(POLL_MS)) {
      if (Date.now() > limit) throw new Error();
    }
  };
  await wait('Warte auf das HTTPS-Zertifikat', work, {
    done: 'HTTPS-Zertifikat ist da',
    failed: 'Noch kein HTTPS-Zertifikat',
  }).catch(() => {});
}
