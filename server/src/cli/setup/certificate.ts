import { setTimeout as pause } from 'node:timers/promises';
import { lacksCertificate } from '../doctor/domain.ts';
import { exchange } from '../http.ts';
import { wait } from './dialog.ts';

const ANSWER_MS = 5000;
const LIMIT_MS = 30_000;
const POLL_MS = 1000;

/** Waits until Caddy has obtained its first certificate. Without it, the checks that follow would report a failure. */
export async function waitForCertificate(domain: string): Promise<void> {
  const isMissing = () =>
    exchange(`https://${domain}/`, { timeoutMs: ANSWER_MS }).then(() => false, lacksCertificate);
  if (!(await isMissing())) return;
  const work = async () => {
    for (const limit = Date.now() + LIMIT_MS; await isMissing(); await pause(POLL_MS)) {
      if (Date.now() > limit) throw new Error();
    }
  };
  await wait('Warte auf das HTTPS-Zertifikat', work, {
    done: 'HTTPS-Zertifikat ist da',
    failed: 'Noch kein HTTPS-Zertifikat',
  }).catch(() => {});
}
