/**
 * Finds out where and how Norvd is installed on this machine. The command line calls `findInstallation` before every
 * command, and the daemon starts with the entries of the same environment file.
 */
import { dirname, join, resolve } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { type EnvEntries, readExistingEnv } from './env-file.ts';
import { thisMachine } from './machine.ts';

/**
 * - `server`: server mode on Linux, a compose stack of daemon, Caddy and relay
 * - `relay`: a server with only the relay and its guard, and no data
 * - `local-linux`: local mode on Linux or in WSL, a systemd unit
 * - `mac`: a launchd agent
 * - `source`: nothing is installed; a daemon may run from a checkout
 */
export type InstallKind = 'server' | 'relay' | 'local-linux' | 'mac' | 'source';

export interface Installation {
  kind: InstallKind;
  /** The folder of the environment file, the stack files and the release packages. */
  base: string;
  /** The path of the environment file; empty for `source`. */
  configFile: string;
  env: EnvEntries;
  /** The environment file exists, but this user may not read it: `env` is empty, and `kind` and the rest are guesses. */
  unreadable: boolean;
  dataDir: string;
  port: number;
}

export const SERVER_BASE_DIR = '/opt/norv';
export const DEFAULT_PORT = 4317;
export const DEFAULT_RELAY_PORT = 7447;

export const SERVER_DATA_DIR = '/var/lib/norv';

export function macBaseDir(home = thisMachine().home): string {
  return join(home, 'Library', 'Application Support', 'Norv', 'norvd');
}

/** Whether the installation runs as a compose stack. */
export function isStack(kind: InstallKind): boolean {
  return kind === 'server' || kind === 'relay';
}

/** Finds the installation. Never throws: without one, the result describes a daemon that runs from a checkout. */
export function findInstallation(env: EnvEntries = process.env): Installation {
  const { platform, home } = thisMachine();
  for (const { kind, base, configFile } of candidates(env)) {
    if (kind === 'mac' && platform !== 'darwin') continue;
    const found = readCandidate(configFile);
    if (!found) continue;
    const { entries, unreadable } = found;
    return {
      kind: kindFromEnv(kind, entries),
      base,
      configFile,
      env: entries,
      unreadable,
      dataDir: resolve(entries.NORV_DATA_DIR || (kind === 'mac' ? join(home, '.norv') : SERVER_DATA_DIR)),
      port: portOf(entries),
    };
  }
  return {
    kind: 'source',
    base: process.cwd(),
    configFile: '',
    env: {},
    unreadable: false,
    dataDir: resolve(env.NORV_DATA_DIR || join(home, '.norv')),
    port: portOf(env),
  };
}

/**
 * Determines the kind of an installation below `/opt/norv` from the entries of its file. Other kinds are returned
 * unchanged.
 */
export function kindFromEnv(kind: InstallKind, entries: EnvEntries): InstallKind {
  if (kind === 'mac' || kind === 'source') return kind;
  if (entries.NORV_MODE === 'local') return 'local-linux';
  return entries.NORV_ROLE === 'relay' ? 'relay' : 'server';
}

/**
 * Adds the installation's entries to the process environment. Variables that are already defined, even as empty, keep
 * their values.
 */
export function applyEnv(installation: Installation, env: EnvEntries = process.env): void {
  for (const [key, value] of Object.entries(installation.env)) {
    if (env[key] === undefined && value !== undefined) env[key] = value;
  }
}

/**
 * The domain under which Caddy serves the installation. With Tailscale there is none, even if the file still has one
 * from before.
 */
export function domainOf(entries: EnvEntries): string | null {
  return (entries.NORV_TAILSCALE !== 'on' && entries.NORV_DOMAIN) || null;
}

/**
 * The address at which this machine reaches a daemon that is bound to `host`: without brackets, and never a wildcard
 * address.
 */
export function reachableHost(host: string | undefined, fallback = '127.0.0.1'): string {
  const address = host?.trim().replace(/^\[(.*)\]$/, '$1');
  if (!address) return fallback;
  return address === '0.0.0.0' || address === '::' ? '127.0.0.1' : address;
}

/** Joins `host` and a port, with brackets around an IPv6 address. */
export function hostAndPort(host: string, port: number | string): string {
  return `${host.includes(':') ? `[${host}]` : host}:${port}`;
}

interface Candidate {
  kind: InstallKind;
  base: string;
  configFile: string;
}

function candidates(env: EnvEntries): Candidate[] {
  const { platform, home } = thisMachine();
  const found: Candidate[] = [];
  if (env.NORV_CONFIG) {
    const configFile = resolve(env.NORV_CONFIG);
    const kind = platform === 'darwin' && !configFile.includes(SERVER_BASE_DIR) ? 'mac' : 'server';
    found.push({ kind, base: dirname(configFile), configFile });
  }
  if (env.NORV_DEV === '1') return found;
  const installed = (kind: InstallKind, base: string) => ({ kind, base, configFile: join(base, 'norv.env') });
  return [...found, installed('server', SERVER_BASE_DIR), installed('mac', macBaseDir(home))];
}

/** Reads an environment file; null if there is none. */
function readCandidate(file: string): { entries: EnvEntries; unreadable: boolean } | null {
  try {
    const entries = readExistingEnv(file);
    return entries && { entries, unreadable: false };
  } catch (error) {
    const code = errorCode(error);
    return code === 'EACCES' || code === 'EPERM' ? { entries: {}, unreadable: true } : null;
  }
}

function portOf(entries: EnvEntries): number {
  return Number(entries.NORV_PORT) || DEFAULT_PORT;
}
