/**
 * Fetches that members or agents cause reach the open internet and nothing else: not this machine, not the network
 * around it. The owner's own connections don't pass through here.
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
