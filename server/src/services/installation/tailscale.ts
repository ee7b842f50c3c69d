/**
 * Tailscale, the mesh VPN through which a server without a domain is reached. `tailscale serve` forwards the
 * machine's https name to the daemon, and its path /relay to the relay. Setup, update and doctor check and repair
 * these two routes; the daemon asks for the machine's names. No function here throws: without Tailscale the result is
 * null or has an error text.
 */
import { fields, isRecord, listOf, parseJson, textOf } from '@norv/shared/json';
import { trimTrailing } from '@norv/shared/text';
import { childEnv } from '#base/processes/child-env.ts';
import { type ProgramResult, run } from '#base/processes/run-program.ts';
import { berlin } from '#base/time/berlin-time.ts';
import type { EnvEntries } from './env-file.ts';
import { DEFAULT_PORT, DEFAULT_RELAY_PORT, hostAndPort, reachableHost } from './record.ts';

/** The name and address of this machine in its mesh VPN. */
export interface MeshName {
  /** Without a trailing dot. */
  dns: string | null;
  /** IPv4. */
  ip: string | null;
}

export interface ServeRoute {
  name: 'norvd' | 'relay';
  path: '/' | '/relay';
  /** The address to which the path has to lead. */
  target: string;
  /** The address to which it leads now. */
  current: string | null;
  /** The arguments of `tailscale` that set the route. */
  args: string[];
}

export interface ServeCheck {
  error: string | null;
  /** The routes that lead elsewhere or nowhere. */
  missing: ServeRoute[];
}

export interface ServeResult {
  ok: boolean;
  /** One text per route that was set: "<path> → <target>". */
  changed: string[];
  error: string | null;
  /** The commands that set both routes by hand. */
  commands: string[];
}

const MAC_APP = '/Applications/Tailscale.app/Contents/MacOS/Tailscale';
const MISSING_MS = 60_000;
const CHECK_MS = 10_000;
const SERVE_MS = 30_000;

/** The result of the last search for the command. A failed search is repeated only after `missingUntil`. */
let search: { wished: string | undefined; command: string | null; missingUntil: number } | undefined;

/** Runs the Tailscale command; null if there is none on this machine. Aborting `signal` ends the command. */
export async function tailscale(
  args: readonly string[],
  timeout = 4000,
  signal?: AbortSignal,
): Promise<ProgramResult | null> {
  const configuredCommand = process.env.NORV_TAILSCALE_BIN || undefined;
  if (!search || search.wished !== configuredCommand)
    search = { wished: configuredCommand, command: null, missingUntil: 0 };
  const present = search;
  if (!present.command && Date.now() < present.missingUntil) return null;
  const candidates = present.command ? [present.command] : [configuredCommand, 'tailscale', MAC_APP];
  for (const command of candidates) {
    if (!command) continue;
    const result = await run(command, args, { timeout, env: childEnv(), signal });
    if (!result.found) continue;
    present.command = command;
    return result;
  }
  present.command = null;
  present.missingUntil = Date.now() + MISSING_MS;
  return null;
}

export async function tailscaleSelf(): Promise<MeshName | null> {
  const status = await query(['status']);
  if (!status) return null;
  const { DNSName, TailscaleIPs } = fields(status.Self);
  const addresses = listOf(TailscaleIPs);
  const ip = addresses.find((address): address is string => String(address).includes('.'));
  return { dns: (typeof DNSName === 'string' && trimTrailing(DNSName, '.')) || null, ip: ip ?? null };
}

/**
 * When this machine's sign-in to Tailscale ends, which is 180 days after it by default, and what to do about that. Null
 * if it never ends. Afterwards, nobody can reach the server through Tailscale.
 */
export async function signInEnd(): Promise<{ at: number; advice: string } | null> {
  const at = Date.parse(textOf(fields((await query(['status']))?.Self).KeyExpiry));
  if (Number.isNaN(at)) return null;
  const { day, month, year } = berlin(at);
  const date = `${day}.${month}.${year}`;
  const advice =
    at < Date.now()
      ? `Die Anmeldung dieses Servers bei Tailscale ist am ${date} abgelaufen, und niemand erreicht ihn mehr. Neu anmelden: sudo tailscale up`
      : `Die Anmeldung dieses Servers bei Tailscale läuft am ${date} ab. Danach erreicht ihn niemand mehr. Verhindere das: Öffne login.tailscale.com/admin/machines, und wähle im Menü des Servers „Disable key expiry“.`;
  return { at, advice };
}

/** The https address that is forwarded to the daemon's port on this machine. */
export async function norvdViaServe(localPort = DEFAULT_PORT): Promise<string | null> {
  const host = await forwardedHost(localPort, () => true);
  return host && `https://${host}`;
}

/** The public wss address that is forwarded to the relay's port on this machine. */
export async function relayViaFunnel(localPort = DEFAULT_RELAY_PORT): Promise<string | null> {
  const host = await forwardedHost(localPort, (status, entry) => fields(status.AllowFunnel)[entry] === true);
  return host && `wss://${host}`;
}

/** The addresses to which the routes of a server have to lead, according to its environment file. */
export function serveTargets(entries: EnvEntries): Record<ServeRoute['name'], string> {
  const host = reachableHost(entries.NORV_HOST);
  return {
    norvd: `http://${hostAndPort(host, entries.NORV_PORT || DEFAULT_PORT)}`,
    relay: `http://127.0.0.1:${entries.NORV_RELAY_PORT || DEFAULT_RELAY_PORT}`,
  };
}

/** The commands that set both routes by hand. */
export function serveCommands(entries: EnvEntries): string[] {
  return wantedRoutes(entries).map(({ args }) => `sudo tailscale ${args.join(' ')}`);
}

export async function checkServe(entries: EnvEntries): Promise<ServeCheck> {
  const failed = (error: string): ServeCheck => ({ error, missing: [] });
  const status = await tailscale(['status', '--json'], CHECK_MS);
  if (!status) return failed('Tailscale-CLI nicht gefunden');
  const dns = fields(fields(parseJson(status.out)).Self).DNSName;

  const serve = await tailscale(['serve', 'status', '--json'], CHECK_MS);
  if (serve?.code !== 0) return failed(`tailscale serve status: ${saidBy(serve)}`);
  const config = serve.out.trim() ? parseJson(serve.out) : {};
  if (!isRecord(config)) return failed('tailscale serve status: Ausgabe nicht lesbar');

  const web = fields(config.Web);
  const entry =
    typeof dns === 'string' && dns
      ? `${trimTrailing(dns, '.')}:443`
      : Object.keys(web).find((name) => name.endsWith(':443'));
  const handlers = fields(fields(web[entry ?? '']).Handlers);
  const routes = wantedRoutes(entries).map((route) => ({ ...route, current: proxyOf(handlers[route.path]) }));
  const plain = (target: string | null) => trimTrailing(target?.trim() ?? '', '/').toLowerCase();
  return { error: null, missing: routes.filter(({ current, target }) => plain(current) !== plain(target)) };
}

/** Sets the routes that are missing or lead elsewhere, and then checks them again. */
export async function ensureServe(entries: EnvEntries): Promise<ServeResult> {
  const changed: string[] = [];
  const result = (error: string | null): ServeResult => ({
    ok: error === null,
    changed,
    error,
    commands: serveCommands(entries),
  });

  const before = await checkServe(entries);
  if (before.error !== null) return result(before.error);
  for (const { path, target, args } of before.missing) {
    const set = await tailscale(args, SERVE_MS);
    if (set?.code !== 0) return result(`tailscale ${args.join(' ')}: ${saidBy(set)}`);
    changed.push(`${path} → ${target}`);
  }
  if (changed.length === 0) return result(null);

  const after = await checkServe(entries);
  if (after.error !== null) return result(after.error);
  if (after.missing.length === 0) return result(null);
  const wrong = after.missing.map(({ path, current }) => `${path} → ${current ?? 'nichts'}`);
  return result(`Weiterleitung zeigt weiter falsch: ${wrong.join(', ')}`);
}

export function serveWarning({ error, commands }: ServeResult): string {
  return [
    `Tailscale-Weiterleitung nicht eingerichtet (${error}). Von Hand:`,
    ...commands.map((command) => `  ${command}`),
  ].join('\n');
}

function wantedRoutes(entries: EnvEntries): ServeRoute[] {
  const targets = serveTargets(entries);
  const serve = ['serve', '--bg', '--https=443'];
  return [
    { name: 'norvd', path: '/', target: targets.norvd, current: null, args: [...serve, targets.norvd] },
    {
      name: 'relay',
      path: '/relay',
      target: targets.relay,
      current: null,
      // Like Caddy's `handle_path`, this removes the prefix before it forwards.
      args: [...serve, '--set-path=/relay', targets.relay],
    },
  ];
}

async function query(args: readonly string[]): Promise<Record<string, unknown> | null> {
  const result = await tailscale([...args, '--json']);
  const answer = result?.code === 0 ? parseJson(result.out) : null;
  return isRecord(answer) ? answer : null;
}

/** The first forwarded name and port whose target is this local port; without the usual port 443. */
async function forwardedHost(
  localPort: number,
  counts: (status: Record<string, unknown>, entry: string) => boolean,
): Promise<string | null> {
  const status = await query(['serve', 'status']);
  if (!status) return null;
  const leadsHere = (handler: unknown) => {
    const target = proxyOf(handler)?.replace(/\/$/, '');
    return ['127.0.0.1', 'localhost'].some((host) => target?.endsWith(`${host}:${localPort}`));
  };
  const found = Object.entries(fields(status.Web)).find(
    ([entry, site]) => Object.values(fields(fields(site).Handlers)).some(leadsHere) && counts(status, entry),
  );
  return found ? found[0].replace(/:443$/, '') : null;
}

function proxyOf(handler: unknown): string | null {
  const { Proxy: target } = fields(handler);
  return typeof target === 'string' ? target : null;
}

function saidBy(result: ProgramResult | null): string {
  return result?.err.trim() || result?.out.trim() || 'keine Antwort';
}
