/** Addresses of git remotes, and GitHub's pages for them. */

import { trimTrailing } from '@norv/shared/text';
import { parseUrl } from '#base/url.ts';

export interface Remote {
  /** In lower case, without user and port. */
  host: string;
  /** The repository's path on the host, without `.git`. */
  path: string;
}

/** The origins of GitHub's website and of its REST interface. */
export interface GitHubOrigins {
  web: string;
  api: string;
}

export const GITHUB: GitHubOrigins = { web: 'https://github.com', api: 'https://api.github.com' };
export const EXAMPLE_REMOTE = 'git@github.com:firma/repo.git';

/** `user@host:path`, as `ssh` and `scp` take it. */
const SCP_FORM = /^(?:[\w.-]+@)?([\w.-]+):(?!\/\/)([\w./-]+)$/;
const URL_SCHEMES = ['https:', 'http:', 'ssh:'];

/** Parses the address of a remote. Null if it does not belong to a git server. */
export function parseRemote(url: string | null): Remote | null {
  const text = url?.trim();
  if (!text) return null;
  const [, scpHost, scpPath] = SCP_FORM.exec(text) ?? [];
  if (scpHost && scpPath) return remoteAt(scpHost, scpPath);
  const parsed = parseUrl(text);
  if (!parsed || !URL_SCHEMES.includes(parsed.protocol)) return null;
  const path = parsed.pathname.replace(/^\/+/, '');
  return path.split('/').includes('..') ? null : remoteAt(parsed.hostname, path);
}

function remoteAt(host: string, written: string): Remote | null {
  const path = trimTrailing(trimTrailing(written, '/').replace(/\.git$/, ''), '/');
  return host && path ? { host: host.toLowerCase(), path } : null;
}

/** Returns the address without credentials. The user name of an SSH address stays. */
export function stripCredentials(url: string | null): string | null {
  const text = url?.trim().replace(/^(https?:\/\/)[^/]*@/i, '$1');
  if (!text) return null;
  // Other spellings, such as `https:user:password@host`, lead to the same place.
  const parsed = parseUrl(text);
  if (!parsed || !URL_SCHEMES.includes(parsed.protocol)) return text;
  const isSsh = parsed.protocol === 'ssh:';
  if (!parsed.password && (isSsh || !parsed.username)) return text;
  parsed.password = '';
  if (!isSsh) parsed.username = '';
  return parsed.href;
}

export function isOnGitHub(remote: Remote | null, { web }: GitHubOrigins): remote is Remote {
  return remote?.host === new URL(web).hostname;
}

/** The page on which a deploy key is added to a repository; null outside GitHub. */
export function keysUrl(remote: Remote | null, github: GitHubOrigins): string | null {
  return isOnGitHub(remote, github) ? `${github.web}/${remote.path}/settings/keys/new` : null;
}

/** The page on which a pull request is opened; null outside GitHub. */
export function compareUrl(
  remote: Remote | null,
  base: string,
  branch: string,
  github: GitHubOrigins,
): string | null {
  if (!isOnGitHub(remote, github)) return null;
  const range = [base, branch].map(encodeURIComponent).join('...');
  return `${github.web}/${remote.path}/compare/${range}?expand=1`;
}
