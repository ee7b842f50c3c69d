/** Reads docker's lists of containers, and filters the environment variables that the hub sends. */

import { isBlockedVariable, NORV_NAME } from './commands.ts';

/** The maximum number of running system containers. Each can use up to 2 GiB of memory and 2 CPUs. */
export const MAX_NORV_CONTAINERS = 16;

export const NORV_PORTS_QUERY = ['ps', '--filter', 'label=norv.agent', '--format', '{{.Ports}}'] as const;

const PUBLISHED = /^127\.0\.0\.1:(\d{1,5})->(?:6080|9223)\/tcp$/;
const HUB_VARIABLE = /^[A-Z][A-Z0-9_]*$/;

/** Returns the ports on which containers publish their live view and browser. The hub can connect only to these. */
export function norvPortsFrom(psOutput: string): Set<number> {
  const ports = psOutput.split(/[\n,]/).map((entry) => Number(PUBLISHED.exec(entry.trim())?.[1]));
  return new Set(ports.filter((port) => port > 0 && port < 65_536));
}

/** Counts the names of system containers in a list with one name per line. */
export function countNorvNames(psOutput: string): number {
  return psOutput.split('\n').filter((name) => NORV_NAME.test(name.trim())).length;
}

/** Returns the hub's variables that docker may pass on: those that the checked options name without a value. */
export function startEnv(
  names: readonly string[],
  given: Readonly<Record<string, unknown>>,
): Record<string, string> {
  const env: Record<string, string> = Object.create(null);
  for (const name of names) {
    const value = Object.hasOwn(given, name) ? given[name] : undefined;
    if (HUB_VARIABLE.test(name) && !isBlockedVariable(name) && typeof value === 'string') env[name] = value;
  }
  return env;
}
