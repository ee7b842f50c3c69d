/** How the daemon runs: on a person's own machine, on a server, or as a node that lends its computer to a server. */
const MODES = ['local', 'server', 'node'] as const;
export type Mode = (typeof MODES)[number];

type Env = Record<string, string | undefined>;

export function mode(env: Env = process.env): Mode {
  const wished = env.NORV_MODE?.trim().toLowerCase();
  return MODES.find((known) => known === wished) ?? 'local';
}

export function isServer(env: Env = process.env): boolean {
  return mode(env) === 'server';
}

/** How far a server can be reached: from the internet, only over the mesh network and the relay, or only by relay. */
export const VISIBILITIES = ['open', 'hidden', 'invisible'] as const;
export type Visibility = (typeof VISIBILITIES)[number];

export function visibility(env: Env = process.env): Visibility {
  const wished = env.NORV_VISIBILITY?.trim().toLowerCase();
  return VISIBILITIES.find((known) => known === wished) ?? (isServer(env) ? 'hidden' : 'open');
}

/** The paths that a hidden server answers nevertheless: `hook:<id of the webhook>` and `oauth`. */
export function publicPathsOf(env: Env = process.env): string[] {
  return (env.NORV_OPEN_PATHS ?? '').split(',').flatMap((path) => path.trim() || []);
}

/**
 * Whether this server can only be reached through the relay. Read-only links and other people's machines need a direct
 * connection.
 */
export function isRelayOnly(env: Env = process.env): boolean {
  return isServer(env) && visibility(env) === 'invisible';
}

/** Whether a request from the machine itself may count as the owner without a token. */
export function loopbackAllowed(env: Env = process.env): boolean {
  return !isServer(env);
}

/**
 * Whether authentication is disabled and everybody counts as the owner, for emergencies. A server ignores this setting.
 */
export function authOff(env: Env = process.env): boolean {
  return env.NORV_AUTH === 'off' && !isServer(env);
}

/** Whether a new device must be confirmed on one that is already paired. */
export function confirmationRequired(env: Env = process.env): boolean {
  if (env.NORV_PAIRING_CONFIRM === 'off') return false;
  return env.NORV_PAIRING_CONFIRM === 'on' || isServer(env);
}
