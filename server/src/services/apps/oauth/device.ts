/** The device flow (RFC 8628): the person types a short code at the provider while the interface polls the daemon. */

import { fields, parseJson } from '@norv/shared/json';
import type { OAuthDeviceCheck, OAuthDeviceStart } from '@norv/shared/records/apps';
import { HttpError } from '#base/http-error.ts';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import { defaultClient } from './clients.ts';
import type { DeviceApp } from './defaults.ts';
import { fixedDiscovery, safeUrl } from './discovery.ts';
import { TokenError } from './errors.ts';
import {
  answerFields,
  causeOf,
  FORM_TYPE,
  nonEmptyText,
  positiveOf,
  providerText,
  SHORT_TIME_MS,
  send,
} from './http.ts';
import type { Sessions, SignIn } from './sessions.ts';
import { type Tokens, tokenRequest } from './token-request.ts';
import type { BrokerContext, OAuthTarget } from './types.ts';

/**
 * Used when the provider states no positive validity: the wait then ends 900 * 1000 ms after the
 * answer.
 */
const DEFAULT_VALIDITY_S = 900;
const DEFAULT_INTERVAL_S = 5;
/**
 * Added for each `slow_down` and each network failure, and kept for later polls: 5, then 10, then
 * 15 seconds.
 */
const SLOW_DOWN_S = 5;

const NO_WAIT = 'Anmeldung abgelaufen — bitte in Norvd neu starten.';

/**
 * A started sign-in that awaits confirmation. Polls change `interval` and `check` in place, and
 * `#end` compares the object itself, so pass it on without copying it.
 */
interface DeviceWait extends SignIn {
  /** Secret. Sent only to the token endpoint. */
  deviceCode: string;
  /** Seconds between checks. */
  interval: number;
  /**
   * Epoch milliseconds. The wait counts as expired from this very millisecond on.
   */
  until: number;
  app: DeviceApp;
  /** The check under way. A device code works once, so windows that poll at the same time share one request. */
  check: Promise<OAuthDeviceCheck> | null;
}

export class DeviceFlow {
  readonly #context: BrokerContext;
  readonly #sessions: Sessions;
  /** At most one per connection. */
  readonly #waits = new Map<string, DeviceWait>();

  constructor(context: BrokerContext, sessions: Sessions) {
    this.#context = context;
    this.#sessions = sessions;
  }

  /**
   * Drops only the map entries. A request under way keeps its own reference to the wait and is not
   * cancelled.
   */
  removeExpired(): void {
    for (const [vid, { until }] of this.#waits) if (until <= Date.now()) this.#waits.delete(vid);
  }

  async start(target: OAuthTarget, app: DeviceApp): Promise<OAuthDeviceStart> {
    const context = this.#context;
    const { vid, name } = target;
    // Missing and empty scope lists both become null, which keeps the parameter out of the
    // request. Two scopes `a` and `b` become `a b`.
    const scope = target.def?.scopes?.join(' ') || null;
    // Splits off the device code, so that the returned `start` holds only what the interface may
    // see.
    const { deviceCode, ...start } = await requestDeviceCode(context.fetchFor(vid), app, name, scope);

    // The connection may have been removed during the request. Checking here throws before an
    // audit entry or a wait is made for it.
    context.assertExists(vid);
    const { issuer } = app;
    const client = defaultClient(
      context,
      app,
      { member: target.owner, issuer, redirectUri: 'device' },
      'none',
    );
    // This flow has no authorization endpoint, so the page where the person types the code fills
    // that field.
    const endpoints = { issuer, authorization: start.verificationUri, token: app.tokenEndpoint };
    context.audit('human', 'oauth.start', vid, { issuer, flow: 'device' });
    // Replaces the wait of an earlier start for the same connection. From here on, new checks poll
    // with the new code only.
    this.#waits.set(vid, {
      flow: 'device',
      discovery: fixedDiscovery(endpoints, target.url),
      client,
      scope,
      resource: null,
      deviceCode,
      interval: start.interval,
      until: Date.now() + start.expiresIn * 1000,
      app,
      check: null,
    });
    return start;
  }

  async check(target: OAuthTarget): Promise<OAuthDeviceCheck> {
    // Runs before the lookup, so an expired code is answered with 410 and never sent to the
    // provider.
    this.removeExpired();
    const wait = this.#waits.get(target.vid);
    if (!wait) throw new HttpError(410, NO_WAIT);
    // `??=` starts a poll only if none is under way; a second caller gets the same promise, and so
    // the same result or error. Clearing it in `finally` lets the next check send a new request,
    // after a failure too.
    wait.check ??= this.#poll(target, wait).finally(() => {
      wait.check = null;
    });
    return wait.check;
  }

  /**
   * Makes one token request and decides the fate of the wait. Pending, slowed and network outcomes
   * keep it; success and any other error remove it.
   */
  async #poll(target: OAuthTarget, wait: DeviceWait): Promise<OAuthDeviceCheck> {
    const fetch = this.#context.fetchFor(target.vid);
    let isSaved: boolean;
    try {
      isSaved = await this.#sessions.complete(target, wait, () => exchange(fetch, wait));
    } catch (error) {
      // An error that is no `TokenError` has no code here, so it ends the wait and is thrown on
      // unchanged.
      const code = error instanceof TokenError ? error.code : null;
      // A network failure says nothing about the code, so polling goes on, only less often.
      const isSlowed = code === 'slow_down' || code === 'network';
      if (isSlowed) wait.interval += SLOW_DOWN_S;
      // The interval is reported, not enforced here: the caller has to wait that long before the
      // next check.
      if (isSlowed || code === 'authorization_pending') return { status: 'pending', interval: wait.interval };
      this.#end(target.vid, wait);
      throw error instanceof TokenError ? this.#refusal(target, error) : error;
    }
    // The code has been exchanged by now, so the wait goes even if the session was not saved.
    this.#end(target.vid, wait);
    if (!isSaved) throw new HttpError(410, NO_WAIT);
    return { status: 'ok', interval: wait.interval };
  }

  /** Removes a wait, unless a newer start has replaced it during the request. */
  #end(vid: string, wait: DeviceWait): void {
    // Compares the object because a newer start uses the same `vid`.
    if (this.#waits.get(vid) === wait) this.#waits.delete(vid);
  }

  /**
   * Expiry becomes 410, the person's own refusal 400, and anything else 502 with the token error's
   * message. Only the person's refusal is audited.
   */
  #refusal({ vid, name }: OAuthTarget, { code, message }: TokenError): HttpError {
    if (code === 'expired_token') return new HttpError(410, 'Code abgelaufen — bitte in Norvd neu starten.');
    if (code !== 'access_denied') return new HttpError(502, message);
    this.#context.audit('human', 'oauth.rejected', vid, { error: code });
    return new HttpError(400, `Anmeldung bei ${name} abgebrochen.`);
  }
}

async function requestDeviceCode(
  fetch: GuardedFetch,
  app: DeviceApp,
  name: string,
  scope: string | null,
): Promise<OAuthDeviceStart & { deviceCode: string }> {
  // `send` rejects only on network or time failures; an HTTP error arrives as `ok: false` and is
  // handled below. A null scope adds nothing to the body.
  const { ok, status, text } = await send(fetch, app.deviceEndpoint, {
    method: 'POST',
    headers: { 'content-type': FORM_TYPE, accept: 'application/json' },
    body: new URLSearchParams({ client_id: app.clientId, ...(scope && { scope }) }).toString(),
  }).catch((error: unknown) => {
    throw new HttpError(502, `${name} nicht erreichbar: ${causeOf(error)}`);
  });

  const answer = answerFields(text);
  const deviceCode = nonEmptyText(answer.device_code);
  const userCode = nonEmptyText(answer.user_code);
  const error = nonEmptyText(answer.error);
  // Looks at `error` even when the status is fine, because a provider may refuse with 200.
  if (!ok || error || !deviceCode || !userCode) {
    const reason = nonEmptyText(answer.error_description) ?? error ?? `HTTP ${status}`;
    // The provider may echo the device code in its text, so it is masked.
    throw new HttpError(502, `${name} hat die Anmeldung abgelehnt: ${providerText(reason, [deviceCode])}`);
  }
  const verificationUri = nonEmptyText(answer.verification_uri) ?? '';
  // The person is sent to this address, so `javascript:x`, for example, must not get through.
  if (!safeUrl(verificationUri)) throw new HttpError(502, 'Unsichere Bestätigungsadresse vom Anbieter.');
  // Interval and validity may be numbers or numeric texts: `"10"` gives 10, while 0, a negative or
  // a missing value gives the default.
  return {
    deviceCode,
    userCode,
    verificationUri,
    interval: positiveOf(answer.interval) ?? DEFAULT_INTERVAL_S,
    expiresIn: positiveOf(answer.expires_in) ?? DEFAULT_VALIDITY_S,
  };
}

async function exchange(fetch: GuardedFetch, { app, client, deviceCode }: DeviceWait): Promise<Tokens> {
  const tokens = await tokenRequest(fetch, app.tokenEndpoint, client, {
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    device_code: deviceCode,
  });
  // Asks for the account name only if the token answer has none. The lookup gives null instead of
  // throwing, so its failure cannot lose tokens that were already issued.
  return { ...tokens, account: tokens.account ?? (await fetchLogin(fetch, app, tokens.accessToken)) };
}

/** The name of the signed-in account, or null on any failure. */
async function fetchLogin(fetch: GuardedFetch, app: DeviceApp, accessToken: string): Promise<string | null> {
  const headers = { authorization: `Bearer ${accessToken}`, accept: 'application/vnd.github+json' };
  // Uses the short time limit, since the sign-in is held up until this optional answer is in.
  const answer = await send(fetch, app.userEndpoint, { headers }, SHORT_TIME_MS).catch(() => null);
  return answer?.ok ? nonEmptyText(fields(parseJson(answer.text)).login) : null;
}
