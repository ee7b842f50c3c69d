/**
 * Guards fetches that members or agents cause, so that they reach only the public internet and never this machine
 * or its local network. The owner's own connections do not use the guard.
 *
 * A fetch checks the URL, then checks the resolved addresses while connecting, then streams the response. Redirects
 * are refused, and response size and idle time are limited.
 */

export { localTarget } from './address.ts';
export { BlockedTarget, isBlocked } from './blocked.ts';
export {
  type GuardedFetch,
  guardedFetch,
} from './fetch.ts';
export {
  blockedUrl,
  guardedLookupWith,
  publicTarget,
  type Resolver,
} from './lookup.ts';
export { memberSlots } from './member-slots.ts';
