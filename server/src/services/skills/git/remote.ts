/** The address check for members: git connects only to public addresses, and only to those that were checked. */

import { execFile } from 'node:child_process';
import { isIP } from 'node:net';
import { promisify } from 'node:util';
import { HttpError } from '#base/http-error.ts';
import { publicTarget } from '#base/net-guard/index.ts';
import { childEnv } from '#base/processes/child-env.ts';

/** Returns all addresses of a host name. */
export type ResolveAll = (host: string) => Promise<string[]>;

/** The first version of git that connects to given addresses. */
const PIN_SINCE = [2, 37] as const;

/**
 * The arguments that pin git to the addresses of the URL's host. Throws `HttpError` 403 if one of them is local or
 * private.
 */
export async function publicGitSource(url: string, resolveAll?: ResolveAll): Promise<string[]> {
  const target = await publicTarget(url, resolveAll);
  if (target.kind === 'blocked') {
    throw new HttpError(
      403,
      'Git-Quellen auf dem Rechner von norvd oder im lokalen Netz importiert nur der Besitzer.',
    );
  }
  if (target.kind === 'unresolved') {
    throw new HttpError(400, `Git-Quelle nicht erreichbar: ${target.host} lässt sich nicht auflösen.`);
  }
  if (!target.pin || !(await canPin())) return [];
  const addresses = target.addresses.map((address) => (isIP(address) === 6 ? `[${address}]` : address));
  return ['-c', `http.curloptResolve=${target.host}:${target.port}:${addresses.join(',')}`];
}

let pinning: Promise<boolean> | undefined;

/** Whether the installed git supports pinning. Asked once per process. */
function canPin(): Promise<boolean> {
  pinning ??= promisify(execFile)('git', ['--version'], { cwd: '/', env: childEnv(), timeout: 10_000 }).then(
    ({ stdout }) => {
      const [, major = 0, minor = 0] = (/(\d+)\.(\d+)/.exec(stdout) ?? []).map(Number);
      return major > PIN_SINCE[0] || (major === PIN_SINCE[0] && minor >= PIN_SINCE[1]);
    },
    () => false,
  );
  return pinning;
}
