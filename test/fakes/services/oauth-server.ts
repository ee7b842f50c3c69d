/**
 * A real authorization server (`oidc-provider`) on 127.0.0.1, with faults on request, and a tool server that trusts it.
 *
 * The server offers OpenID discovery, registration, revocation and the device flow. It rotates refresh tokens and
 * revokes the whole grant when one is sent twice. Its pages accept any name and password.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type Fields, fields } from '@norv/shared/json';
import Provider, { type Configuration, type KoaContextWithOIDC } from 'oidc-provider';
import type { Page } from 'playwright-core';
import { startToolServer, type ToolServer, type ToolServerSettings } from './tool-server.ts';

const DEVICE_CLIENT = 'device-client';
const SCOPES = ['openid', 'email', 'tools'];
const DAY_S = 86_400;

/** The paths of the endpoints. */
type OAuthPath = '/reg' | '/token' | '/token/revocation' | '/device/auth' | '/user';

export interface OAuthServer {
  issuer: string;
  /** The variables that send a daemon's GitHub sign-in to this server. */
  githubEnv: Record<string, string>;
  /** The life of new access tokens. With less than 60 the daemon renews them at each use. */
  accessTokenSeconds: number;
  /** Whether the token endpoint answers form-encoded instead of with JSON. */
  isFormEncoded: boolean;
  /** Whether the pages cut a popup off from the page that opened it. */
  cutsOffPopups: boolean;
  /** Every request that the server processed, with its parameters and the answer's fields. */
  requests: { path: string; form: Fields; answer: Fields }[];
  count(path: OAuthPath, grantType?: string): number;
  /** All access tokens, refresh tokens and device codes that were issued. */
  secrets(): string[];
  /** The name that signed in for an access token, or null if the token is not valid for `resource`. */
  accountOf(token: string, resource?: string): Promise<string | null>;
  /** Answers the next request to `path` with this instead of processing it. */
  failNext(path: OAuthPath, status: number, body?: Fields): void;
  /** Processes the next request to `path`, and holds its answer back until `release` is called. */
  holdNext(path: OAuthPath): { arrived: Promise<void>; release(): void };
  /** Treats all clients that have registered so far as unknown. */
  forgetClients(): void;
  /** Signs in at an authorization URL without a browser. Returns the address that the browser would be sent back to. */
  approve(url: string, login?: string): Promise<URL>;
  /** Types a user code at the verification address and signs in, without a browser. */
  confirmDevice(device: { verificationUri: string; userCode: string }, login?: string): Promise<void>;
  close(): Promise<void>;
}

export async function startOAuthServer(): Promise<OAuthServer> {
  const http = createServer();
  await once(http.listen(0, '127.0.0.1'), 'listening');
  const issuer = `http://127.0.0.1:${(http.address() as AddressInfo).port}`;
  const provider = new Provider(
    issuer,
    configuration(() => server.accessTokenSeconds),
  );
  const faults = new Map<string, { status: number; body: Fields }>();
  const holds = new Map<string, () => Promise<void>>();
  const forgotten = new Set<unknown>();
  const findClient = provider.Client.find.bind(provider.Client);
  provider.Client.find = async (id) => (forgotten.has(id) ? undefined : findClient(id));

  const server: OAuthServer = {
    issuer,
    githubEnv: {
      NORV_GITHUB_OAUTH_CLIENT_ID: DEVICE_CLIENT,
      NORV_GITHUB_DEVICE_URL: `${issuer}/device/auth`,
      NORV_GITHUB_TOKEN_URL: `${issuer}/token`,
      NORV_GITHUB_USER_URL: `${issuer}/user`,
    },
    accessTokenSeconds: 3600,
    isFormEncoded: false,
    cutsOffPopups: false,
    requests: [],
    count: (path, grantType) =>
      server.requests.filter((one) => one.path === path && (!grantType || one.form.grant_type === grantType))
        .length,
    secrets: () =>
      server.requests
        .flatMap(({ answer }) => [answer.access_token, answer.refresh_token, answer.device_code])
        .filter((value) => typeof value === 'string'),
    async accountOf(token, resource) {
      const found = await provider.AccessToken.find(token);
      return found && (!resource || found.aud === resource) ? found.accountId : null;
    },
    failNext: (path, status, body = {}) => void faults.set(path, { status, body }),
    holdNext(path) {
      let release = () => {};
      const released = new Promise<void>((resolve) => {
        release = resolve;
      });
      const arrived = new Promise<void>((resolve) => {
        holds.set(path, () => {
          resolve();
          return released;
        });
      });
      return { arrived, release };
    },
    forgetClients() {
      for (const { path, answer } of server.requests) if (path === '/reg') forgotten.add(answer.client_id);
    },
    approve: (url, login = 'anna') => submitForms(url, { login }),
    async confirmDevice({ verificationUri, userCode }, login = 'anna') {
      await submitForms(verificationUri, { login, user_code: userCode });
    },
    close: () => new Promise((resolve) => http.close(() => resolve()).closeAllConnections()),
  };

  provider.use(async (ctx: KoaContextWithOIDC, next) => {
    const { path } = ctx;
    const fault = take(faults, path);
    const hold = take(holds, path);
    if (fault) Object.assign(ctx, fault);
    else if (path === '/user')
      ctx.body = { login: await server.accountOf(ctx.get('authorization').slice(7)) };
    else {
      await next();
      const answer = fields(ctx.body);
      server.requests.push({ path, form: fields(ctx.oidc?.body), answer });
      if (path === '/token' && server.isFormEncoded) {
        const pairs = Object.entries(answer).map(([name, value]): [string, string] => [name, String(value)]);
        ctx.body = new URLSearchParams(pairs).toString();
      }
      // The pages import a web font, which no test may fetch.
      if (typeof ctx.body === 'string') ctx.body = ctx.body.replace(/@import url\([^)]*\);/g, '');
    }
    if (server.cutsOffPopups) ctx.set('cross-origin-opener-policy', 'same-origin');
    await hold?.();
  });
  http.on('request', provider.callback());
  return server;
}

/**
 * A tool server that accepts only this provider's tokens for its own address. `accounts` lists who was behind each
 * accepted request. `metadata` overrides fields of its protected resource metadata.
 */
export async function startOAuthToolServer(
  oauth: OAuthServer,
  { metadata, ...settings }: Partial<ToolServerSettings> & { metadata?: Fields } = {},
): Promise<ToolServer & { accounts: string[] }> {
  const accounts: string[] = [];
  const server: ToolServer = await startToolServer({
    async token(token) {
      const account = await oauth.accountOf(token, server.url);
      if (account) accounts.push(account);
      return account !== null;
    },
    intercept({ url = '' }, response) {
      if (!url.startsWith('/.well-known/')) return false;
      const own = { resource: server.url, authorization_servers: [oauth.issuer], scopes_supported: SCOPES };
      if (url !== '/.well-known/oauth-protected-resource/mcp') response.writeHead(404).end();
      else
        response.setHeader('content-type', 'application/json').end(JSON.stringify({ ...own, ...metadata }));
      return true;
    },
    ...settings,
  });
  return Object.assign(server, { accounts });
}

/** Fills in the provider's login page in a browser and agrees on its consent page. */
export async function agreeInBrowser(page: Page, login = 'anna'): Promise<void> {
  await page.locator('[name=login]').fill(login);
  await page.locator('[name=password]').fill('beliebig');
  await page.getByRole('button', { name: 'Sign-in' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
}

function configuration(accessTokenSeconds: () => number): Configuration {
  return {
    clients: [
      {
        client_id: DEVICE_CLIENT,
        token_endpoint_auth_method: 'none',
        grant_types: ['urn:ietf:params:oauth:grant-type:device_code'],
        response_types: [],
        redirect_uris: [],
      },
    ],
    cookies: { keys: ['test'] },
    scopes: ['openid', 'offline_access', 'repo'],
    claims: { email: ['email'] },
    findAccount: (_ctx, sub) => ({ accountId: sub, claims: () => ({ sub, email: `${sub}@firma.example` }) }),
    issueRefreshToken: (_ctx, client) => client.grantTypeAllowed('refresh_token'),
    rotateRefreshToken: true,
    expiresWithSession: () => false,
    ttl: {
      AccessToken: accessTokenSeconds,
      DeviceCode: 600,
      ...Object.fromEntries(
        ['Grant', 'IdToken', 'Interaction', 'RefreshToken', 'Session'].map((kind) => [kind, DAY_S]),
      ),
    },
    features: {
      registration: { enabled: true },
      revocation: { enabled: true },
      deviceFlow: { enabled: true },
      resourceIndicators: {
        enabled: true,
        getResourceServerInfo: (_ctx, resource) => ({ scope: 'tools', audience: resource }),
        useGrantedResource: () => true,
      },
    },
  };
}

/**
 * Acts as a new browser: follows redirects and submits each page's form, filled with `values`. Stops at a page without
 * a form or at a redirect that leaves the provider, and returns that address.
 */
async function submitForms(start: string, values: Record<string, string>): Promise<URL> {
  const cookies = new Map<string, string>();
  let url = new URL(start);
  let body: URLSearchParams | undefined;
  const { origin } = url;
  for (let step = 0; step < 20; step++) {
    if (url.origin !== origin) return url;
    const headers = { cookie: [...cookies].map((pair) => pair.join('=')).join('; ') };
    const response = await fetch(url, { method: body ? 'POST' : 'GET', headers, body, redirect: 'manual' });
    for (const cookie of response.headers.getSetCookie()) {
      const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(cookie) ?? [];
      cookies.set(name, value);
    }
    const html = await response.text();
    if (response.status >= 400)
      throw new Error(`The provider answered ${response.status}: ${html.slice(-600)}`);
    const location = response.headers.get('location');
    const next = location ?? /<form[^>]* action="([^"]+)"/.exec(html)?.[1];
    if (!next) return url;
    const hidden = [...html.matchAll(/type="hidden" name="(\w+)" value="([^"]*)"/g)].map((match) =>
      match.slice(1),
    );
    body = location
      ? undefined
      : new URLSearchParams({ ...Object.fromEntries(hidden), password: 'x', ...values });
    url = new URL(next, url);
  }
  throw new Error('The provider’s pages did not end');
}

function take<T>(map: Map<string, T>, key: string): T | undefined {
  const value = map.get(key);
  map.delete(key);
  return value;
}
