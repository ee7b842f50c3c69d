/**
 * Shows or changes how much of a server is reachable from outside. A change writes the environment file and the Caddy
 * file, and then updates the running stack.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { publicPathsOf, VISIBILITIES } from '#base/mode.ts';
import { run } from '#base/processes/run-program.ts';
import { type EnvEntries, writeEnv } from '#services/installation/env-file.ts';
import { domainOf, type Installation } from '#services/installation/record.ts';
import { type Args, str } from './args.ts';
import { CADDY_PORTS } from './firewall.ts';
import { bold, CliError, info, ok, print, warn } from './output.ts';
import { requireRoot } from './rights.ts';
import { bringUpStack, profilesOf } from './stack.ts';
import { caddyfile, publicPathFromInput, stackValues, visibilityOf } from './templates/caddy.ts';

/**
 * Without a requested change this only prints the current state and needs no root rights.
 * Otherwise `changedEntries` checks the whole request first, so an impossible one throws before a
 * file is touched. `present` keeps the old entries to the end, because the ports and the warnings
 * depend on the difference between old and new.
 */
export async function visibilityCommand(installation: Installation, args: Args): Promise<void> {
  if (installation.kind !== 'server') {
    throw new CliError(
      'Sichtbarkeit gibt es nur im Servermodus. Am Mac entscheidet Tailscale, wer norvd erreicht.',
    );
  }
  const present = installation.env;
  const [open, close] = [publicPathFromInput(str(args, 'open')), publicPathFromInput(str(args, 'close'))];
  const changes = [args.pos[1], open, close, str(args, 'relay'), str(args, 'guard')].some(Boolean);
  if (!changes) {
    return print(`Sichtbarkeit: ${bold(visibilityOf(present))}${opened(publicPathsOf(present))}`);
  }
  requireRoot(installation);

  const entries = changedEntries(present, args, open, close);
  const level = visibilityOf(entries);
  // Both files must be written before the stack is brought up. They come from the same `entries`,
  // so the Caddy file matches the environment file.
  writeEnv(installation.configFile, entries);
  writeFileSync(join(installation.base, 'Caddyfile'), caddyfile(stackValues(entries)));
  await allowCaddyPorts(present, entries);
  await bringUpStack({ ...installation, env: entries }, { silent: true });

  ok(`Sichtbarkeit: ${level}${opened(publicPathsOf(entries))}`);
  // A guard from an earlier call counts too, since `entries` starts as a copy of the present ones.
  if (level === 'invisible' && !entries.NORV_RELAY_GUARD) {
    warn(
      'Ohne Wächter pflegt niemand die Pubkey-Liste des externen Relays. Relay-Server einrichten: norvd setup --relay-only (Doku „Unsichtbarer Server“), dann --guard <pubkey>.',
    );
  }
  // Warns only at the step away from `open`. Going from `hidden` to `invisible` says nothing here,
  // because the level before was not `open`.
  if (domainOf(entries) && level !== 'open' && visibilityOf(present) === 'open') {
    const webhooks =
      level === 'hidden'
        ? 'Webhooks kommen erst wieder an, wenn du sie freischaltest. Den Befehl zeigt Norvd unter der Adresse jedes Webhooks'
        : 'Webhooks kommen nicht mehr an';
    warn(`Nur-lesen-Links öffnet von außen niemand mehr. ${webhooks}.`);
  }
  const change = changeForApps(present, entries);
  if (change) {
    warn(
      `${change}, wenn du sie neu koppelst: norvd pair. Codes für andere Menschen: Einstellungen › Menschen › Weiteres Gerät koppeln.`,
    );
  }
  info('Prüfen von außen: norvd doctor');
}

/** Names what paired apps can do only after a new pairing, because they keep the way by which they were paired. */
function changeForApps(before: EnvEntries, entries: EnvEntries): string | null {
  // The relay is compared first, and one message is enough. From `open` with a domain to
  // `invisible` with a relay elsewhere, both the address and the level change, but only the
  // address is reported. Without a previous relay there is no old address that apps could have
  // kept.
  const [relay, previousRelay] = [entries.NORV_RELAY_PUBLIC, before.NORV_RELAY_PUBLIC];
  if (previousRelay && relay !== previousRelay) {
    return `Der Relay hat jetzt eine andere Adresse (${relay}). Norvd-Apps finden den Server erst wieder`;
  }
  const isOpen = visibilityOf(entries) === 'open';
  // Only crossing the border of `open` matters: `hidden` to `invisible` gives null, `open` to
  // `hidden` gives the last message.
  if (isOpen === (visibilityOf(before) === 'open')) return null;
  return isOpen
    ? 'Mit Norvd-Apps, die schon gekoppelt sind, kannst du erst telefonieren'
    : 'Norvd-Apps, die bei offenem Server gekoppelt wurden, finden ihn erst wieder';
}

/** Returns the entries to write to the environment file. Throws if the requested change is impossible. */
function changedEntries(
  present: EnvEntries,
  args: Args,
  open: string | null,
  close: string | null,
): EnvEntries {
  // Without a level the present one stays, so `--open` or `--guard` can be used alone. An unknown
  // word finds nothing in the list and throws.
  const wished = args.pos[1];
  const level = wished ? VISIBILITIES.find((known) => known === wished) : visibilityOf(present);
  if (!level) throw new CliError('norvd visibility open|hidden|invisible');
  const publicPaths = changedPublicPaths(publicPathsOf(present), str(args, 'open'), open, close);
  const guard = str(args, 'guard');
  if (guard && !/^[0-9a-f]{64}$/.test(guard)) {
    throw new CliError('--guard braucht den Pubkey (64 Hex-Zeichen), den norvd setup --relay-only ausgibt.');
  }
  // The stored external relay is a fallback only for `invisible`. It stays in the entries at the
  // other levels, so a later `norvd visibility invisible` works without `--relay`.
  const relay = str(args, 'relay') || (level === 'invisible' ? present.NORV_RELAY_EXTERNAL : undefined);
  if (level === 'invisible' && !relay) {
    throw new CliError('„unsichtbar“ braucht einen Relay an anderer Stelle: --relay wss://…');
  }
  if (relay && !/^wss?:\/\/\S+$/.test(relay)) throw new CliError('--relay wss://…');

  const domain = domainOf(present);
  const withCaddy = level !== 'invisible' && present.NORV_TAILSCALE !== 'on';
  // `web` is taken out here and put back in front only if Caddy is to run, so it can't appear
  // twice: `web,a` becomes `a` for an invisible server and stays `web,a` for a hidden one without
  // Tailscale.
  const profiles = profilesOf(present).filter((profile) => profile !== 'web');
  // The keys after the spread replace the copied ones. `undefined` is therefore needed for the
  // direct address: leaving the key out would keep the old address after the server is no longer
  // open.
  const entries: EnvEntries = {
    ...present,
    NORV_VISIBILITY: level,
    NORV_OPEN_PATHS: publicPaths.join(','),
    COMPOSE_PROFILES: [...(withCaddy ? ['web'] : []), ...profiles].join(','),
    NORV_DIRECT_BASE_URL: level === 'open' && domain ? `https://${domain}` : undefined,
  };
  if (guard) entries.NORV_RELAY_GUARD = guard;
  if (relay) {
    entries.NORV_RELAY_EXTERNAL = relay;
    entries.NORV_RELAY_URL = relay;
    entries.NORV_RELAY_PUBLIC = relay;
  }
  // Unless it is invisible, a server with a domain runs its own relay.
  if (level !== 'invisible' && domain) {
    entries.NORV_RELAY_URL = undefined;
    entries.NORV_RELAY_PUBLIC = `wss://${domain}/relay`;
  }
  return entries;
}

function changedPublicPaths(
  present: readonly string[],
  typed: string | undefined,
  open: string | null,
  close: string | null,
): string[] {
  // A set, so opening a path twice changes nothing. Opening comes before closing: a path given to
  // both ends up closed.
  const publicPaths = new Set(present);
  if (open) {
    // The pattern also keeps commas out, which separate the paths in `NORV_OPEN_PATHS`.
    if (!/^(oauth|hook:[\w-]+)$/.test(open)) {
      throw new CliError('--open hook:<routine-id> oder --open oauth');
    }
    if (typed?.trim() !== open) {
      info(
        `Freigeschaltet wird ${open}, das Token wird nicht gespeichert. Nächstes Mal reicht --open ${open} — die URL samt Token steht sonst in der Shell-History.`,
      );
    }
    publicPaths.add(open);
  }
  // `delete` returns false for a path that wasn't open, so a typing error is reported instead of
  // looking like a success.
  if (close && !publicPaths.delete(close)) {
    const others = publicPaths.size > 0 ? ` (freigeschaltet: ${[...publicPaths].join(', ')})` : '';
    throw new CliError(`„${close}“ ist nicht freigeschaltet${others}.`);
  }
  return [...publicPaths];
}

/**
 * Opens the ports for Caddy. The setup of an invisible server leaves them closed, and devices could not reach Caddy.
 */
async function allowCaddyPorts(before: EnvEntries, entries: EnvEntries): Promise<void> {
  // True when leaving `invisible` brings Caddy back, for example. Between `open` and `hidden`,
  // `web` is on both sides and `ufw` isn't called.
  const comes = profilesOf(entries).includes('web') && !profilesOf(before).includes('web');
  if (!comes || !domainOf(entries)) return;
  for (const port of CADDY_PORTS) await run('ufw', ['allow', port]);
}

function opened(publicPaths: readonly string[]): string {
  return publicPaths.length > 0 ? ` · freigeschaltet: ${publicPaths.join(', ')}` : '';
}
