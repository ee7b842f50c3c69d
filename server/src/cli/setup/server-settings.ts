/** Creates the entries of a server's `norv.env` from the answers of its setup. */
import { randomBytes } from 'node:crypto';
import { resolve } from 'node:path';
import { VERSION } from '@norv/shared/version';
import type { Visibility } from '#base/mode.ts';
import type { EnvEntries } from '#services/installation/env-file.ts';
import { DEFAULT_PORT, SERVER_DATA_DIR } from '#services/installation/record.ts';
import { type Args, flag, str } from '../args.ts';
import { profilesOf } from '../stack.ts';
import { REGISTRY_DEFAULT } from '../templates/compose.ts';
import { bridgeAddress } from './docker.ts';
import { MIN_MEMORY_GB, memoryGb } from './machine.ts';
import type { Route } from './questions.ts';
import { tailscaleName } from './tailscale.ts';

export interface Answers {
  route: Route;
  domain: string | undefined;
  visibility: Visibility;
  /** The address of a relay on another server. Only used while this server is invisible. */
  relay: string | undefined;
}

/** Returns the entries to write. Those of `previous` that this setup does not determine stay unchanged. */
export async function entriesFor(
  args: Args,
  previous: EnvEntries,
  { route, domain, visibility, relay }: Answers,
): Promise<EnvEntries> {
  const isInvisible = visibility === 'invisible';
  const withCaddy = !isInvisible && route !== 'tailscale';
  const withMemory = wantsMemory(args, previous);
  const address = domain && `https://${domain}`;
  const dataDir = str(args, 'data-dir');
  let relayHost = domain;
  if (route === 'tailscale' && !isInvisible) relayHost = await tailscaleName();
  const ownRelay = relayHost && `wss://${relayHost}/relay`;
  return {
    ...previous,
    ...releaseSource(previous),
    NORV_VERSION: str(args, 'version') || VERSION,
    NORV_CHANNEL: str(args, 'channel') || previous.NORV_CHANNEL || 'stable',
    NORV_REGISTRY: previous.NORV_REGISTRY || process.env.NORV_REGISTRY || REGISTRY_DEFAULT,
    NORV_MODE: 'server',
    NORV_VISIBILITY: visibility,
    NORV_DATA_DIR: dataDir ? resolve(dataDir) : previous.NORV_DATA_DIR || SERVER_DATA_DIR,
    NORV_HOST: route === 'local' ? '0.0.0.0' : await bridgeAddress(),
    NORV_PORT: previous.NORV_PORT || String(DEFAULT_PORT),
    NORV_RELAY_SECRET: previous.NORV_RELAY_SECRET || randomBytes(32).toString('hex'),
    NORV_RELAY_DB_PASSWORD: previous.NORV_RELAY_DB_PASSWORD || randomBytes(18).toString('base64url'),
    COMPOSE_PROFILES: [...(withCaddy ? ['web'] : []), ...(withMemory ? ['memory'] : [])].join(','),
    NORV_DATA_HOME: 'server',
    ...(domain && { NORV_DOMAIN: domain }),
    NORV_OAUTH_BASE_URL: baseAddress(previous, 'NORV_OAUTH_BASE_URL', address),
    NORV_WEBHOOK_BASE_URL: baseAddress(previous, 'NORV_WEBHOOK_BASE_URL', address),
    NORV_DIRECT_BASE_URL: baseAddress(
      previous,
      'NORV_DIRECT_BASE_URL',
      visibility === 'open' ? address : undefined,
    ),
    NORV_TAILSCALE: route === 'tailscale' ? 'on' : 'off',
    NORV_RELAY_PUBLIC: isInvisible ? relay : ownRelay,
    ...(relay && { NORV_RELAY_EXTERNAL: relay }),
    NORV_RELAY_URL: isInvisible ? relay : undefined,
    ...(withMemory && { NORV_OLLAMA_URL: 'http://127.0.0.1:11434' }),
    ...((flag(args, 'auto-update') || str(args, 'auto-update') === 'on') && { NORV_AUTO_UPDATE: 'on' }),
  };
}

/**
 * Stores the release server and its key. The nightly update runs without these environment variables and has to use the
 * same ones.
 */
export function releaseSource(previous: EnvEntries): EnvEntries {
  const { NORV_RELEASES, NORV_MINISIGN_PUB } = process.env;
  return {
    NORV_RELEASES: NORV_RELEASES || previous.NORV_RELEASES,
    NORV_MINISIGN_PUB: NORV_MINISIGN_PUB || previous.NORV_MINISIGN_PUB,
  };
}

/**
 * An address at which others reach this server: `own`, if the server has a domain for it. Without one, an address that
 * a person entered stays, but one that was derived from an earlier domain is removed, because it no longer works.
 */
function baseAddress(previous: EnvEntries, key: string, own: string | undefined): string | undefined {
  const present = previous[key];
  return own ?? (present === `https://${previous.NORV_DOMAIN}` ? undefined : present);
}

function wantsMemory(args: Args, previous: EnvEntries): boolean {
  if (str(args, 'without') === 'memory') return false;
  if (previous.COMPOSE_PROFILES !== undefined) return profilesOf(previous).includes('memory');
  return memoryGb() >= MIN_MEMORY_GB;
}
