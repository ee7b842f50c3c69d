/** Remembers which machines run agents' computers, because work waits only for those while they are away. */

import type { Store } from '#db/store/index.ts';

const LENT = 'machine:lent:';
/** Version 0.40 stored only which images these machines have. */
const IMAGES = 'computer-images:';

/** Call when a machine offers its Docker. */
export function noteLentMachine(store: Store, deviceId: string): void {
  if (store.readSetting(LENT + deviceId) === null) store.writeSetting(LENT + deviceId);
}

/** The device ids of all machines that have offered their Docker, also of those that are gone. */
export function lentMachines(store: Store): string[] {
  const ids = (prefix: string) => store.heartbeatKeys(prefix).map((key) => key.slice(prefix.length));
  // The other machines leave and come back, but this is the daemon's own.
  return [...ids(LENT), ...ids(IMAGES)].filter((id) => id !== 'local');
}
