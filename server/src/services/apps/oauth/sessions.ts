/** The sessions of connections: saving a sign-in, handing out and renewing access tokens, and signing out. */
import { errorText } from '@norv/shared/errors';
import { cut } from '@norv/shared/text';
import { retryUntilStored } from '#db/outage.ts';
import { afterCommit, tx } from '#db/tx.ts';
import { forgetRegistration, storedClientSecret } from './clients.ts';
import { SignInRequired, TokenError } from './errors.ts';
import {
  type Actor,
  createRefreshSecret,
  decryptColumn,
  encryptColumn,
  resolveSecret,
  rotateRefreshSecret,
} from './secrets.ts';
import type { SessionRow, SessionRows } from './session-rows.ts';
import { revokeToken, type Tokens, tokenRequest } from './token-request.ts';
import type { BrokerContext, Discovery, OAuthClient, OAuthTarget } from './types.ts';

/** A token is renewed this long before it expires. */
const BUFFER_MS = 60_000;
/** An unused session is renewed after this long, so that a lost sign-in is noticed before an agent needs it. */
const PRECAUTION_MS = 20 * 60 * 60_000;

const NOT_SIGNED_IN = 'Nicht angemeldet — in Werkzeuge → Apps anmelden.';
const NO_REFRESH_TOKEN = 'kein Refresh-Token';

/** The provider, client and request of a sign-in, fixed at its start. */
export interface SignIn {
  discovery: Discovery;
  client: OAuthClient;
  scope: string | null;
  resource: string | null;
  flow?: 'device';
}

export class Sessions {
  readonly #context: BrokerContext;
  readonly #rows: SessionRows;
  /** The renewal under way per connection. Providers may revoke a grant whose refresh token is sent twice. */
  readonly #renewals = new Map<string, Promise<string>>();
  /** Numbers token exchanges and sign-outs, so that a late answer cannot undo a newer change. */
  #sequence = 0;
  /** Per connection, the sequence number of the last saved sign-in or sign-out. */
  readonly #lastChange = new Map<string, number>();

  constructor(context: BrokerContext, rows: SessionRows) {
    this.#context = context;
    this.#rows = rows;
  }

  /**
   * Runs the token exchange of a sign-in and saves its result. Returns false and saves nothing if the connection was
   * signed out, or signed in by a later exchange, in the meantime. Throws 404 if it was removed.
   */
  async complete(target: OAuthTarget, signIn: SignIn, exchange: () => Promise<Tokens>): Promise<boolean> {
    const { vid } = target;
    const sequence = ++this.#sequence;
    const tokens = await exchange();
    this.#context.assertExists(vid);
    if ((this.#lastChange.get(vid) ?? 0) > sequence) return false;

    tx(this.#context.db, () => this.#save(target, signIn, tokens));
    this.#lastChange.set(vid, sequence);
    this.#renewals.delete(vid);
    this.#context.onState(vid, null);
    return true;
  }

  async accessToken(vid: string, renew: boolean): Promise<string> {
    const row = this.#usableRow(vid);
    const isDue = row.expires !== null && Date.parse(row.expires) - Date.now() <= BUFFER_MS;
    if (row.access && !isDue && !renew) return decryptColumn(this.#context.vault, row.access);

    const running = this.#renewals.get(vid);
    if (running) return running;
    const renewal = this.#renew(row).finally(() => {
      if (this.#renewals.get(vid) === renewal) this.#renewals.delete(vid);
    });
    this.#renewals.set(vid, renewal);
    return renewal;
  }

  async provision(vid: string, nowMs: number): Promise<void> {
    const row = this.#rows.get(vid);
    if (!row || row.error || !row.expires || Date.parse(row.expires) > nowMs) return;
    const isRecent = nowMs - Date.parse(row.renewed ?? row.signedIn) < PRECAUTION_MS;
    if (row.refreshSecretId && isRecent) return;
    // `accessToken` marks the session if only a new sign-in helps. After any other failure the next check tries again.
    await this.accessToken(vid, true).catch(() => {});
  }

  revocation(vid: string): (() => Promise<void>) | null {
    const row = this.#rows.get(vid);
    if (!row?.revocationEndpoint) return null;
    const endpoint = row.revocationEndpoint;
    try {
      const token = this.#refreshToken(row, 'human');
      if (!token) return null;
      const client = this.#clientOf(row, 'human');
      const fetch = this.#context.fetchFor(vid);
      return async () => {
        if (!this.#endsOthers(row)) await revokeToken(fetch, endpoint, client, token);
      };
    } catch (error) {
      // A secret that cannot be read fails the revocation, but must not keep the caller from deleting the session.
      return () => Promise.reject(error);
    }
  }

  /** Deletes the session before revoking, so that no call uses or renews it while the provider answers. */
  async signOut(vid: string, actor: string): Promise<void> {
    const revoke = this.revocation(vid);
    tx(this.#context.db, () => {
      if (this.#rows.get(vid)) this.#context.audit(actor, 'oauth.signed_out', vid);
      this.delete(vid);
    });
    await revoke?.().catch((error: unknown) => {
      console.warn('[norvd] Widerruf beim Abmelden', vid, cut(errorText(error), 200));
    });
  }

  delete(vid: string): void {
    const row = this.#rows.get(vid);
    const { db, vault } = this.#context;
    if (row) {
      tx(db, () => {
        this.#rows.delete(vid);
        const secretId = this.#existingRefreshSecret(row);
        if (secretId) vault.unbindAndDelete(secretId, 'system');
      });
    }
    // If a caller's transaction rolls back, the session stays and its renewal must remain the only one.
    afterCommit(db, () => {
      this.#lastChange.set(vid, ++this.#sequence);
      this.#renewals.delete(vid);
    });
  }

  #save(target: OAuthTarget, { discovery, client, scope, resource, flow }: SignIn, tokens: Tokens): void {
    const { vid } = target;
    this.#rows.replace({
      vid,
      issuer: discovery.issuer,
      tokenEndpoint: discovery.tokenEndpoint,
      revocationEndpoint: discovery.revocationEndpoint,
      resource,
      scope: tokens.scope ?? scope,
      clientId: client.clientId,
      clientRowId: client.rowId,
      clientSecretId: client.secretId,
      method: client.method,
      access: encryptColumn(this.#context.vault, tokens.accessToken),
      expires: tokens.expires,
      refreshSecretId: this.#replaceRefreshToken(target, tokens.refreshToken),
      account: tokens.account,
    });
    this.#context.audit('human', 'oauth.signed_in', vid, {
      issuer: discovery.issuer,
      refresh: tokens.refreshToken !== null,
      ...(flow && { flow }),
    });
  }

  /** Returns the id of the refresh secret. A sign-in without a refresh token deletes the previous one. */
  #replaceRefreshToken(target: OAuthTarget, token: string | null): string | null {
    const { vault } = this.#context;
    const secretId = this.#existingRefreshSecret(this.#rows.get(target.vid));
    if (!secretId) return token && createRefreshSecret(vault, target, token);
    if (token) rotateRefreshSecret(vault, secretId, token);
    else vault.unbindAndDelete(secretId, 'system');
    return token && secretId;
  }

  async #renew(row: SessionRow): Promise<string> {
    const { db, fetchFor } = this.#context;
    const refreshToken = this.#refreshToken(row, 'system');
    if (!refreshToken) throw this.#mark(row, NO_REFRESH_TOKEN);

    let tokens: Tokens;
    try {
      tokens = await tokenRequest(fetchFor(row.vid), row.tokenEndpoint, this.#clientOf(row, 'system'), {
        grant_type: 'refresh_token',
        refresh_token: refreshToken,
        ...(row.resource && { resource: row.resource }),
      });
    } catch (error) {
      if (!this.#isCurrent(row)) return this.#storedToken(row.vid);
      throw error instanceof TokenError && error.final ? this.#mark(row, error.code) : error;
    }

    // A rotated refresh token exists only in this answer, so the callers wait until it is stored.
    return retryUntilStored(() => {
      if (!this.#isCurrent(row)) return this.#storedToken(row.vid);
      tx(db, () => this.#saveRenewal(row, refreshToken, tokens));
      return tokens.accessToken;
    });
  }

  #saveRenewal({ vid, refreshSecretId }: SessionRow, usedRefreshToken: string, tokens: Tokens): void {
    const { vault, audit } = this.#context;
    const { accessToken, refreshToken, expires, scope } = tokens;
    if (refreshSecretId && refreshToken && refreshToken !== usedRefreshToken) {
      rotateRefreshSecret(vault, refreshSecretId, refreshToken);
    }
    this.#rows.setRenewed(vid, { access: encryptColumn(vault, accessToken), expires, scope });
    audit('system', 'oauth.renewed', vid);
  }

  /** Marks the session as expired, and returns the error to throw. */
  #mark({ vid, clientRowId }: SessionRow, reason: string): SignInRequired {
    const message = `Anmeldung abgelaufen (${reason}) — bitte neu anmelden.`;
    tx(this.#context.db, () => {
      this.#rows.setError(vid, message);
      if (reason === 'invalid_client') forgetRegistration(this.#context, clientRowId);
      this.#context.audit('system', 'oauth.expired', vid);
    });
    this.#context.onState(vid, message);
    return new SignInRequired(message);
  }

  /**
   * Whether revoking a deleted session may end one that is still used. Some providers then end all sign-ins of the same
   * account to the same client. An account that is not known yet may be the same.
   */
  #endsOthers({ issuer, clientId, account }: SessionRow): boolean {
    return this.#rows
      .all()
      .filter((other) => !other.error && other.issuer === issuer && other.clientId === clientId)
      .some((other) => !account || !other.account || other.account === account);
  }

  /** Whether the stored session is still the sign-in that `row` was read from. */
  #isCurrent(row: SessionRow): boolean {
    return this.#rows.get(row.vid)?.signedIn === row.signedIn;
  }

  #usableRow(vid: string): SessionRow {
    const row = this.#rows.get(vid);
    if (!row || row.error) throw new SignInRequired(row?.error ?? NOT_SIGNED_IN);
    return row;
  }

  #storedToken(vid: string): string {
    const { access } = this.#usableRow(vid);
    if (!access) throw new SignInRequired(NOT_SIGNED_IN);
    return decryptColumn(this.#context.vault, access);
  }

  #existingRefreshSecret(row: SessionRow | undefined): string | null {
    return (row?.refreshSecretId && this.#context.vault.get(row.refreshSecretId)?.id) || null;
  }

  #refreshToken({ vid, refreshSecretId }: SessionRow, actor: Actor): string | null {
    return (
      refreshSecretId && resolveSecret(this.#context.vault, refreshSecretId, vid, 'oauth.refresh', actor)
    );
  }

  #clientOf(row: SessionRow, actor: Actor): OAuthClient {
    const { vid, clientId, clientRowId: rowId, clientSecretId: secretId } = row;
    const clientSecret = secretId
      ? resolveSecret(this.#context.vault, secretId, vid, 'oauth.client_secret', actor)
      : rowId && storedClientSecret(this.#context, rowId);
    return { clientId, clientSecret, method: clientSecret ? row.method : 'none', rowId, secretId };
  }
}
