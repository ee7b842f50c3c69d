/*
 * Holds up the setup until the domain's A records include one of this machine's public addresses.
 * A first lookup may end it at once; otherwise the person sees which record to create, and polling
 * goes on until a lookup matches or the time limit throws.
 */
import { resolve4 } from 'node:dns/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { DOCS_URL } from '@norv/shared/installation/publisher';
import { ownAddresses } from '../doctor/domain.ts';
import { CliError } from '../output.ts';
import { note, say, wait } from './dialog.ts';

const LIMIT_MS = 10 * 60_000;
const POLL_MS = 10_000;
/** Addresses that are not reachable from the internet, so no public DNS record should contain them. */
const PRIVATE = /^(10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|100\.)/;
const DONE = 'DNS zeigt auf diesen Server';

/** Waits until the domain resolves to this server. Caddy needs that for its certificate. */
export async function waitForDns(domain: string): Promise<void> {
  // If nothing is left after the filter, no record can match, and the note shows a placeholder
  // instead of an address.
  const own = [...new Set((await ownAddresses()).filter((address) => !PRIVATE.test(address)))];
  const limit = Date.now() + LIMIT_MS;
  // A failed lookup counts as no records, so a domain that does not exist yet keeps the loop
  // going.
  const recordsNow = () => resolve4(domain).catch((): string[] => []);
  const leadsHere = (records: string[]) => records.some((record) => own.includes(record));

  const records = await recordsNow();
  if (leadsHere(records)) return void say.ok(DONE);
  const present =
    records.length > 0 ? `Zeigt gerade auf ${records.join(', ')}.` : 'Noch kein Eintrag gefunden.';
  note(
    'DNS',
    [
      'Lege bei deinem Domain-Anbieter einen A-Eintrag an:',
      '',
      `  ${domain}  →  ${own[0] ?? '(IP dieses Servers)'}`,
      '',
      `${present} Anleitung: ${DOCS_URL}/guides/domain`,
    ].join('\n'),
  );
  await wait(
    'Warte auf DNS (bis zu 10 Minuten)',
    async () => {
      // Pauses before each lookup, because the first one has just failed to match.
      do {
        if (Date.now() > limit) {
          throw new CliError(
            `${domain} zeigt nicht auf ${own.join(', ')}. Eintrag prüfen und norvd setup erneut starten.`,
            'D204',
          );
        }
        await pause(POLL_MS);
      } while (!leadsHere(await recordsNow()));
    },
    { done: DONE, failed: 'DNS zeigt nicht auf diesen Server' },
  );
}
