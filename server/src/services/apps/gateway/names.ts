import { createHash } from 'node:crypto';
import { APPS_PREFIX } from '#services/approval/policy/classify.ts';

/** Harnesses accept tool names of 64 characters, including the prefix. */
const MAX_NAME = 64 - APPS_PREFIX.length;
const HASH_LENGTH = 6;

/** The name under which agents see a connection's tool. Two tools of one connection may get the same one. */
export function gatewayNameOf(slug: string, tool: string): string {
  const name = `${slug}__${tool}`.replace(/[^A-Za-z0-9_-]/g, '_');
  if (name.length <= MAX_NAME) return name;
  const hash = createHash('sha1').update(name).digest('hex').slice(0, HASH_LENGTH);
  return `${name.slice(0, MAX_NAME - HASH_LENGTH - 1)}_${hash}`;
}

/** The slug of the connection that a gateway name belongs to. */
export function slugOf(gatewayName: string): string {
  return gatewayName.split('__', 1)[0] ?? '';
}

/** Returns the pattern with which texts for agents refer to all tools of a connection. */
export function toolNamesText(slug: string): string {
  return `${APPS_PREFIX}${slug}__…`;
}
