import type { User } from '@norv/shared/records/state';
import type { Engine } from '#engine/index.ts';
import { userName } from './profile.ts';

/** All people with their number of devices and this month's costs. Only for the owner. */
export function listUsers({ store, devices }: Pick<Engine, 'store' | 'devices'>): User[] {
  const counts = devices.countsPerUser();
  const costs = store.costsPerUser();
  return store.users().map((user) => ({
    ...user,
    name: userName(store, user.id),
    devices: counts.get(user.id) ?? 0,
    monthEur: costs.get(user.id) ?? 0,
  }));
}
