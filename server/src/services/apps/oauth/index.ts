/**
 * Signs connections in to their providers with OAuth, and hands out their access tokens.
 *
 * A sign-in discovers the provider, chooses or registers a client, and sends the person to the provider's page. The
 * callback or a device check then exchanges the code and saves the session. Sign-ins under way live only in memory.
 *
 * Tokens and client secrets are stored encrypted and appear in no message, log line or audit entry. A connection has
 * one renewal at a time, and only a missing refresh token or a final refusal asks for a new sign-in. An answer that
 * arrives after a sign-out, a removal or a newer sign-in changes nothing. Every request for a member's connection goes
 * through the network guard.
 *
 * Keep in mind:
 * - Call `accessToken` before every request and never cache the result.
 * - Only `SignInRequired` means that the person must sign in again; after any other error the next call retries.
 * - A connection has one renewal at a time, because providers revoke a grant whose refresh token arrives twice, and an
 *   answer that arrives after a sign-out or a newer sign-in is dropped.
 * - Pass a provider's text through `providerText` before it goes into a message.
 * - The publisher's addresses and client ids are placeholders in `shared/src/installation/publisher.ts`.
 * - Tests sign in at a real server, `test/fakes/services/oauth-server.ts`.
 */

import type { OAuthDeviceCheck, OAuthStartResult } from '@norv/shared/records/apps';
import { memberOf, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { type GuardedFetch, guardedFetch } from '#base/net-guard/index.ts';
import type { DB } from '#db/open.ts';
import { valueStatement } from '#db/statements.ts';
import type { Vault } from '#services/vault/index.ts';
import { defaultAppOf } from './clients.ts';
import { DESKTOP_REDIRECT, isLoopbackUrl } from './defaults.ts';
import { DeviceFlow } from './device.ts';
import { SessionRows, sessionInfo } from './session-rows.ts';
import { Sessions } from './sessions.ts';
import { CodeFlow } from './sign-in.ts';
import type { BrokerContext, OAuthReturn, OAuthTarget, SessionInfo } from './types.ts';

export { redirectUriOf } from './defaults.ts';
export { SignInRequired } from './errors.ts';
export type { OAuthReturn, OAuthTarget, SessionInfo } from './types.ts';

export class OAuthBroker {
  /** The HTTP client for members' connections. */
  memberFetch: GuardedFetch = guardedFetch;

  readonly #context: BrokerContext;
  readonly #fetch: GuardedFetch;
  readonly #rows: SessionRows;
  readonly #sessions: Sessions;
  readonly #codeFlow: CodeFlow;
  readonly #deviceFlow: DeviceFlow;

  /** `onState` gets the reason when a connection needs a new sign-in, and null after a successful one. */
  constructor(
    db: DB,
    workspaceId: string,
    vault: Vault,
    audit: BrokerContext['audit'],
    onState: BrokerContext['onState'],
    plainFetch: GuardedFetch = (url, options) => fetch(url, options),
  ) {
    this.#context = {
      db,
      workspaceId,
      vault,
      audit,
      onState,
      fetchFor: (vid) => this.fetchFor(vid),
      assertExists: (vid) => {
        if (this.#personOf(vid) === undefined) throw new HttpError(404, 'Verbindung nicht gefunden');
      },
    };
    this.#fetch = plainFetch;
    this.#rows = new SessionRows(db, workspaceId);
    this.#sessions = new Sessions(this.#context, this.#rows);
    this.#codeFlow = new CodeFlow(this.#context, this.#sessions);
    this.#deviceFlow = new DeviceFlow(this.#context, this.#sessions);
  }

  /** The HTTP client of a connection. A removed one may have been a member's, so it gets the guarded client too. */
  fetchFor(vid: string): GuardedFetch {
    const person = this.#personOf(vid);
    return person === undefined || memberOf(person) ? this.memberFetch : this.#fetch;
  }

  /**
   * Starts a sign-in for this person. `desktop` says that the interface runs in the desktop app, which catches loopback
   * redirects.
   */
  async start(
    target: OAuthTarget,
    redirectUri: string,
    { desktop = false, person = OWNER_ID }: { desktop?: boolean; person?: string } = {},
  ): Promise<OAuthStartResult> {
    this.#codeFlow.removeExpired();
    this.#deviceFlow.removeExpired();
    const app = defaultAppOf(target);
    if (app?.flow === 'device') return { device: await this.#deviceFlow.start(target, app) };

    // The built-in Google client accepts only loopback redirects.
    const needsDesktop = app !== null && !isLoopbackUrl(redirectUri);
    if (needsDesktop && !desktop) {
      throw new HttpError(
        409,
        `Die Anmeldung mit ${target.name} ohne eigene OAuth-App geht nur in der Norvd-App oder direkt auf dem Rechner, auf dem norvd läuft. Alternativ eine eigene OAuth-App eintragen.`,
      );
    }
    const used = needsDesktop ? DESKTOP_REDIRECT : redirectUri;
    return { url: await this.#codeFlow.start(target, used, person), redirectUri: used };
  }

  /** The connection that a sign-in's `state` belongs to; null if it is unknown or was used already. */
  connectionOf(state: string | null): string | null {
    return this.#codeFlow.connectionOf(state);
  }

  /** Completes a sign-in when the browser returns. A failed code exchange throws its `TokenError`. */
  async callback(query: OAuthReturn, targetOf: (vid: string) => OAuthTarget): Promise<{ vid: string }> {
    return { vid: await this.#codeFlow.callback(query, targetOf) };
  }

  /** Asks the provider once whether the person has confirmed the code, and saves the session if so. */
  checkDevice(target: OAuthTarget): Promise<OAuthDeviceCheck> {
    return this.#deviceFlow.check(target);
  }

  /**
   * A valid access token, renewed if it is due or if `renew` is set (after a 401). Throws `SignInRequired` when only a
   * new sign-in helps. After any other error the session is unchanged, and the next call tries again.
   */
  accessToken(vid: string, renew = false): Promise<string> {
    return this.#sessions.accessToken(vid, renew);
  }

  /** Renews expired sessions that were not used for a long time, one after another. */
  async provision(vids: Iterable<string>, nowMs = Date.now()): Promise<void> {
    for (const vid of vids) await this.#sessions.provision(vid, nowMs);
  }

  session(vid: string): SessionInfo | null {
    const row = this.#rows.get(vid);
    return row ? sessionInfo(row) : null;
  }

  /** All sessions by connection id, read with one query. */
  sessions(): Map<string, SessionInfo> {
    return new Map(this.#rows.all().map((row) => [row.vid, sessionInfo(row)]));
  }

  setAccount(vid: string, account: string): void {
    this.#rows.setAccount(vid, account);
  }

  /** The session's vault secrets, which the caller binds to the connection. */
  secretIds(vid: string): { refresh: string | null } {
    return { refresh: this.#rows.get(vid)?.refreshSecretId ?? null };
  }

  /** Deletes the session and sends its `revocation`. A failed one is only logged. */
  signOut(vid: string, actor = 'human'): Promise<void> {
    return this.#sessions.signOut(vid, actor);
  }

  /**
   * Prepares a revocation of the refresh token, to be sent after the session is deleted. Null if there is nothing to
   * revoke. While another connection uses the same client and account, nothing is sent, because it could lose its
   * sign-in too.
   */
  revocation(vid: string): (() => Promise<void>) | null {
    return this.#sessions.revocation(vid);
  }

  /** Deletes the session and its refresh secret without telling the provider. */
  deleteSession(vid: string): void {
    this.#sessions.delete(vid);
  }

  /** The connection's `user_id`, or undefined if the connection does not exist. */
  #personOf(vid: string): string | null | undefined {
    const { db, workspaceId } = this.#context;
    return valueStatement<string | null>(
      db,
      'SELECT user_id FROM connections WHERE id = ? AND workspace_id = ?',
    ).get(vid, workspaceId);
  }
}
