/** On a person's own machine, on a server, or as a node that lends its computer to a server. */
export const MODES = ['local', 'server', 'node'] as const;
export type Mode = (typeof MODES)[number];

type Env = Record<string, string | undefined>;

export function mode(env: Env = process.env): Mode {
  const wished = env.NORV_MODE?.trim().toLowerCase();
  return MODES.find((known) => known === wished) ?? 'local';
}

export function isServer(env: Env = process.env): boolean {
  return mode(env) === 'server';
}
