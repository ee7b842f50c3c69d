/**
 * Guards fetches that members or agents cause, so that they reach only the public internet and never this machine
 * or its local network. The owner's own connections do not use the guard.
 *
 * A fetch checks the URL, then checks the resolved addresses while connecting, then streams the response. Redirects
 * are refused, and response size and idle time are limited.
 */

export { isPrivateAddress, LOCAL_NAME, localTarget } from './address.ts';
export { BlockedTarget, isBlocked } from './blocked.ts';
export {
  GUARD_DEFAULT_MS,
  GUARD_IDLE_MS,
  GUARD_MAX_BYTES,
  type GuardedFetch,
  guardedFetch,
  guardedFetchWith,
} from './fetch.ts';
export {
  blockedUrl,
  guardedLookup,
  guardedLookupWith,
  type PublicTarget,
  publicTarget,
  type Resolver,
} from './lookup.ts';
export { MemberSlots, memberSlots } from './member-slots.ts';
