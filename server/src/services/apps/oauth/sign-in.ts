/** The authorization code flow with PKCE (RFC 7636) and resource indicators (RFC 8707), in the person's browser. */
import { createHash, randomBytes } from 'node:crypto';
import { HttpError } from '#base/http-error.ts';
import { chooseClient, forgetRegistration } from './clients.ts';
import { assertOwnResource, discoverAuthorizationServer, fixedDiscovery } from './discovery.ts';
import { TokenError } from './errors.ts';
import { providerText } from './http.ts';
import type { Sessions, SignIn } from './sessions.ts';
import { type Tokens, tokenRequest } from './token-request.ts';
import type { BrokerContext, OAuthReturn, OAuthTarget } from './types.ts';

/** The time that a person has for signing in. */
const STATE_MS = 10 * 60_000;

const UNKNOWN_STATE = 'Anmeldung abgelaufen oder unbekannt — bitte in Norvd neu starten.';

const STARTED_BY_ANOTHER = 'Diese Anmeldung hat jemand anderes begonnen. Norvd hat nichts verbunden.';

interface Pending extends SignIn {
  vid: string;
  /** The person who started the sign-in. */
  startedBy: string;
  verifier: string;
  redirectUri: string;
  expires: number;
}

export class CodeFlow {
  readonly #context: BrokerContext;
  readonly #sessions: Sessions;
  /** The started sign-ins by their `state`. */
  readonly #waiting = new Map<string, Pending>();

  constructor(context: BrokerContext, sessions: Sessions) {
    this.#context = context;
    this.#sessions = sessions;
  }

  removeExpired(): void {
    for (const [state, { expires }] of this.#waiting) if (expires <= Date.now()) this.#waiting.delete(state);
  }

  /** Returns the address at which the person signs in. */
  async start(target: OAuthTarget, redirectUri: string, startedBy: string): Promise<string> {
    const context = this.#context;
    const { vid, def } = target;
    const discovery = def?.endpoints
      ? fixedDiscovery(def.endpoints, target.url)
      : await discoverAuthorizationServer(target.url, context.fetchFor(vid));
    if (discovery.pkce.length > 0 && !discovery.pkce.includes('S256')) {
      throw new HttpError(502, `${target.name} unterstützt kein PKCE S256.`);
    }
    const resource = def?.resource === false || def?.endpoints ? null : discovery.resource;
    if (resource) assertOwnResource(resource, target.url);

    context.assertExists(vid);
    const pending: Pending = {
      vid,
      startedBy,
      discovery,
      client: await chooseClient(context, target, discovery, redirectUri),
      scope: def?.scopes?.join(' ') || discovery.scopeHint || discovery.scopesSupported.join(' ') || null,
      resource,
      redirectUri,
      verifier: randomBytes(32).toString('base64url'),
      expires: Date.now() + STATE_MS,
    };
    const state = randomBytes(24).toString('base64url');
    context.audit('human', 'oauth.start', vid, { issuer: discovery.issuer });
    this.#waiting.set(state, pending);
    return authorizationUrl(pending, state, def?.parameter);
  }

  /** The connection that a `state` belongs to. Ask before `callback`, which uses the state up. */
  connectionOf(state: string | null): string | null {
    return this.#waiting.get(state ?? '')?.vid ?? null;
  }

  /**
   * Returns the id of the connection that is now signed in. A state works once, even if the rest fails.
   *
   * A browser that belongs to another person than the one who started the sign-in is refused. That person's login would
   * otherwise end in a connection that the first one uses.
   */
  async callback(query: OAuthReturn, targetOf: (vid: string) => OAuthTarget): Promise<string> {
    const state = query.state ?? '';
    const pending = this.#waiting.get(state);
    this.#waiting.delete(state);
    if (!pending || pending.expires <= Date.now()) throw new HttpError(400, UNKNOWN_STATE);

    const target = targetOf(pending.vid);
    if (query.person && query.person !== pending.startedBy) {
      this.#context.audit('human', 'oauth.rejected', target.vid, {
        error: 'other_person',
        person: query.person,
      });
      throw new HttpError(403, STARTED_BY_ANOTHER);
    }
    const { code, error, error_description: description } = query;
    if (error) {
      const secrets = [code, state, pending.client.clientSecret];
      this.#context.audit('human', 'oauth.rejected', target.vid, { error: providerText(error, secrets) });
      if (error === 'access_denied') throw new HttpError(400, `Anmeldung bei ${target.name} abgebrochen.`);
      throw new HttpError(400, `${target.name}: ${providerText(description || error, secrets)}`);
    }
    if (!code) throw new HttpError(400, 'Kein Code vom Anbieter erhalten.');

    const isSaved = await this.#sessions.complete(target, pending, () => this.#exchange(pending, code));
    if (!isSaved) throw new HttpError(400, UNKNOWN_STATE);
    return target.vid;
  }

  async #exchange(pending: Pending, code: string): Promise<Tokens> {
    const { vid, discovery, client, resource } = pending;
    try {
      return await tokenRequest(this.#context.fetchFor(vid), discovery.tokenEndpoint, client, {
        grant_type: 'authorization_code',
        code,
        redirect_uri: pending.redirectUri,
        code_verifier: pending.verifier,
        ...(resource && { resource }),
      });
    } catch (error) {
      if (error instanceof TokenError && error.code === 'invalid_client') {
        forgetRegistration(this.#context, client.rowId);
      }
      throw error;
    }
  }
}

function authorizationUrl(pending: Pending, state: string, extra: Record<string, string> = {}): string {
  const { scope, resource } = pending;
  const parameters = {
    response_type: 'code',
    client_id: pending.client.clientId,
    redirect_uri: pending.redirectUri,
    state,
    code_challenge: createHash('sha256').update(pending.verifier).digest('base64url'),
    code_challenge_method: 'S256',
    ...(scope && { scope }),
    ...(resource && { resource }),
    ...extra,
  };
  const url = new URL(pending.discovery.authorizationEndpoint);
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return url.href;
}
