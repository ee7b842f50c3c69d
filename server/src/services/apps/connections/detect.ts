/** Finds out how to sign in at a remote MCP address, before a connection to it is made. */

import type { DetectedSignIn } from '@norv/shared/api/apps';
import { errorText } from '@norv/shared/errors';
import { memberOf, OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { discardBody } from '#base/http-client/response-body.ts';
import { HttpError } from '#base/http-error.ts';
import { type GuardedFetch, isBlocked, localTarget, memberSlots } from '#base/net-guard/index.ts';
import { parseUrl } from '#base/url.ts';
import type { Apps } from '../index.ts';
import { discoverAuthorizationServer, PROBE_REQUEST } from '../oauth/discovery.ts';

const PROBE_TIMEOUT_MS = 8000;
const UNKNOWN: DetectedSignIn = { oauth: false, open: false, provider: null };

/**
 * Finds out how to sign in at an address. `ownerFetch` serves only the owner. A member's requests go through the
 * network guard and count against their limit.
 */
export async function detectSignIn(
  apps: Apps,
  url: string,
  ownerFetch: GuardedFetch = fetch,
  by = OWNER_ID,
): Promise<DetectedSignIn> {
  const address = parseUrl(url);
  if (!address) throw new HttpError(400, 'Keine gültige URL');
  if (address.protocol !== 'https:') throw new HttpError(400, 'Nur https-URLs');
  const member = memberOf(by);
  const reason = member && localTarget(url);
  if (reason) throw onlyOwnerReaches(reason);

  const fetch = member ? apps.memberFetch : ownerFetch;
  return memberSlots.run(member, async () => {
    const response = await probe(url, fetch);
    if (response?.ok) return { ...UNKNOWN, open: true };
    if (response?.status !== 401 && response?.status !== 403) return UNKNOWN;
    try {
      const { issuer } = await discoverAuthorizationServer(url, fetch);
      return { oauth: true, open: false, provider: new URL(issuer).hostname };
    } catch {
      return UNKNOWN;
    }
  });
}

/** The answer to an `initialize` without credentials, with its body discarded. Null if the request fails. */
async function probe(url: string, fetch: GuardedFetch): Promise<Response | null> {
  try {
    const response = await fetch(url, { ...PROBE_REQUEST, signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
    discardBody(response);
    return response;
  } catch (error) {
    if (isBlocked(error)) throw onlyOwnerReaches(cut(errorText(error), 200));
    return null;
  }
}

function onlyOwnerReaches(reason: string): HttpError {
  return new HttpError(403, `Dieses Ziel erreicht nur der Besitzer (${reason}).`);
}
