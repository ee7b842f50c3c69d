/** The built-in OAuth clients for Google and GitHub, and the redirect URI of a sign-in. */
import { readFileSync } from 'node:fs';
import { GITHUB_OAUTH_CLIENT_ID, isPlaceholder } from '@norv/shared/installation/publisher';
import { fields, parseJson } from '@norv/shared/json';
import { trimTrailing } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { rootPath } from '#base/root.ts';
import { parseUrl } from '#base/url.ts';

type DefaultAppId = 'google' | 'github';

export type DefaultApp = {
  id: DefaultAppId;
  clientId: string;
  clientSecret: string | null;
  /** In the code flow, the only authorization server that may be sent the id and the secret. */
  issuer: string;
} & (
  | { flow: 'code' }
  | { flow: 'device'; deviceEndpoint: string; tokenEndpoint: string; userEndpoint: string }
);

export type DeviceApp = Extract<DefaultApp, { flow: 'device' }>;

/** The desktop app catches this address in its sign-in window and forwards it to the daemon that it shows. */
export const DESKTOP_REDIRECT = 'http://127.0.0.1:4317/oauth/callback';

/** Written when a release is packed. The file is not part of the sources. */
const DEFAULT_FILE = rootPath('server', 'catalog', 'oauth-defaults.local.json');

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/** The built-in client with this id. Null if there is none, if it is not configured, or if all are switched off. */
export function defaultApp(
  id: string | null | undefined,
  env: NodeJS.ProcessEnv = process.env,
): DefaultApp | null {
  if (env.NORV_OAUTH_DEFAULTS === '0') return null;
  if (id === 'google') return googleApp(env);
  return id === 'github' ? githubApp(env) : null;
}

/** The redirect URI for sign-ins that start from the interface at `base`. `NORV_OAUTH_BASE_URL` replaces `base`. */
export function redirectUriOf(base: string, env: NodeJS.ProcessEnv = process.env): string {
  const url = parseUrl(env.NORV_OAUTH_BASE_URL?.trim() || base.trim());
  if (!url) throw new HttpError(400, 'Ursprung der App fehlt (base).');
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new HttpError(400, 'base: nur http(s)');
  return `${url.origin}${trimTrailing(url.pathname, '/')}/oauth/callback`;
}

/** Whether the address is plain http on this machine. */
export function isLoopbackUrl(address: string): boolean {
  const url = parseUrl(address);
  return url?.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname);
}

function googleApp(env: NodeJS.ProcessEnv): DefaultApp | null {
  const clientId = env.NORV_GOOGLE_OAUTH_CLIENT_ID?.trim();
  if (!clientId) return null;
  const clientSecret = env.NORV_GOOGLE_OAUTH_SECRET?.trim() || shippedGoogleSecret();
  if (!clientSecret) return null;
  const issuer = env.NORV_GOOGLE_OAUTH_ISSUER?.trim() || 'https://accounts.google.com';
  return { id: 'google', flow: 'code', clientId, clientSecret, issuer };
}

function githubApp(env: NodeJS.ProcessEnv): DefaultApp | null {
  const clientId = env.NORV_GITHUB_OAUTH_CLIENT_ID?.trim() || GITHUB_OAUTH_CLIENT_ID;
  if (isPlaceholder(clientId)) return null;
  return {
    id: 'github',
    flow: 'device',
    clientId,
    clientSecret: null,
    issuer: 'https://github.com/login/oauth',
    deviceEndpoint: env.NORV_GITHUB_DEVICE_URL || 'https://github.com/login/device/code',
    tokenEndpoint: env.NORV_GITHUB_TOKEN_URL || 'https://github.com/login/oauth/access_token',
    userEndpoint: env.NORV_GITHUB_USER_URL || 'https://api.github.com/user',
  };
}

let cachedGoogleSecret: string | undefined;

/** The secret from the defaults file, which is read once per process. Empty if the file is missing or invalid. */
function shippedGoogleSecret(): string {
  cachedGoogleSecret ??= readGoogleSecret();
  return cachedGoogleSecret;
}

function readGoogleSecret(): string {
  try {
    const { googleSecret } = fields(parseJson(readFileSync(DEFAULT_FILE, 'utf8')));
    return typeof googleSecret === 'string' ? googleSecret.trim() : '';
  } catch {
    return '';
  }
}
