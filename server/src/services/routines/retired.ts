/**
 * A webhook routine that is replaced while accepted calls are waiting stays for these calls. It has no address any more,
 * and ends when its agent has read them. A paused one stays paused, so its calls wait until a person turns it on again.
 */

import type { RoutinesEngine } from './types.ts';

/** Stands in place of the token's hash. No token matches it. */
const NO_ADDRESS = '';

export function retire({ store }: Pick<RoutinesEngine, 'store'>, routineId: string): void {
  store.setRoutineWebhook(routineId, NO_ADDRESS, null);
  store.updateRoutine(routineId, { hint: null });
}

export function isRetired({ store }: Pick<RoutinesEngine, 'store'>, routineId: string): boolean {
  return store.routineWebhook(routineId).hash === NO_ADDRESS;
}
