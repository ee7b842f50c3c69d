/** The three questions of a server's setup. They are skipped if an option or the previous setup answers them. */
import { VISIBILITIES, type Visibility } from '#base/mode.ts';
import type { EnvEntries } from '#services/installation/env-file.ts';
import { type Args, str } from '../args.ts';
import { CliError } from '../output.ts';
import { askText, choose, say } from './dialog.ts';
import { domainIn, givenDomain } from './domain.ts';

/**
 * How the server is reached: through a domain, through the mesh network Tailscale, or for a trial through its IP
 * address.
 */
export type Route = 'domain' | 'tailscale' | 'local';

const EXAMPLE_DOMAIN = 'norv.example.org';
const EXAMPLE_RELAY = 'wss://relay.example.org/relay';

export async function askRoute(args: Args, yes: boolean, previous: EnvEntries): Promise<Route> {
  if (str(args, 'domain')) return 'domain';
  if (str(args, 'tailscale-key')) return 'tailscale';
  // Check this first, because the settings may still contain a domain from before the change to Tailscale.
  if (previous.NORV_TAILSCALE === 'on') return 'tailscale';
  if (previous.NORV_DOMAIN || yes) return 'domain';
  return choose('Wie soll Norvd erreichbar sein?', [
    { value: 'domain', label: 'Eigene Domain', hint: `${EXAMPLE_DOMAIN}, mit HTTPS` },
    { value: 'tailscale', label: 'Tailscale', hint: 'privat, keine offenen Ports' },
    { value: 'local', label: 'Nur ausprobieren', hint: 'http://IP:4317, ohne Handy' },
  ]);
}

export async function askDomain(args: Args, yes: boolean, previous: EnvEntries): Promise<string> {
  const known = givenDomain(args, EXAMPLE_DOMAIN) ?? previous.NORV_DOMAIN?.toLowerCase();
  if (known) return known;
  if (yes) {
    throw new CliError(`Ohne Rückfragen braucht es --domain ${EXAMPLE_DOMAIN} (oder --tailscale-key).`);
  }
  const domain = await askText({
    message: 'Domain:',
    placeholder: EXAMPLE_DOMAIN,
    accepts: { test: (text) => domainIn(text) !== null },
    hint: `z. B. ${EXAMPLE_DOMAIN}`,
  });
  return domainIn(domain) ?? domain;
}

export async function askVisibility(
  args: Args,
  yes: boolean,
  previous: EnvEntries,
  route: Route,
): Promise<Visibility> {
  const wished = str(args, 'visibility') || previous.NORV_VISIBILITY;
  const known = VISIBILITIES.find((level) => level === wished);
  if (wished && !known) throw new CliError('--visibility open|hidden|invisible');
  if (route === 'local') return 'open';
  if (known) return known;
  if (yes) return 'hidden';
  return choose(
    'Wie sichtbar soll der Server sein?',
    [
      { value: 'open', label: 'Offen', hint: 'im Browser und in der Norvd-App' },
      {
        value: 'hidden',
        label: 'Verborgen',
        hint: 'nur in der Norvd-App für Mac und PC, nicht im Browser',
      },
      { value: 'invisible', label: 'Unsichtbar', hint: 'wie verborgen, braucht einen zweiten Server' },
    ],
    'hidden',
  );
}

/** Asks for the address of a relay on another server, which only an invisible server requires. */
export async function askRelay(
  args: Args,
  yes: boolean,
  previous: EnvEntries,
  visibility: Visibility,
): Promise<string | undefined> {
  const known = str(args, 'relay') || previous.NORV_RELAY_EXTERNAL;
  if (known || visibility !== 'invisible') return known;
  if (yes) {
    throw new CliError('Sichtbarkeit „unsichtbar“ braucht --relay wss://… (Relay an anderer Stelle).');
  }
  return askText({
    message: 'Adresse des externen Relays:',
    placeholder: EXAMPLE_RELAY,
    accepts: /^wss:\/\/\S+$/,
    hint: 'wss://…',
  });
}

/** Asks where the data should live. They always live on the server, and the setup says so to anybody who wants more. */
export async function askDataHome(args: Args, yes: boolean, previous: EnvEntries): Promise<void> {
  const known = str(args, 'data-home') || previous.NORV_DATA_HOME || (yes && 'server');
  const home =
    known ||
    (await choose('Wo sollen deine Daten zu Hause sein?', [
      { value: 'server', label: 'Auf diesem Server', hint: 'einfach, immer erreichbar' },
      { value: 'device', label: 'Auf meinem Mac', hint: 'Server springt ein, wenn der Mac schläft' },
    ]));
  if (home === 'device') {
    say.info('Das geht noch nicht: Deine Daten liegen auf dem Server.');
  }
}
