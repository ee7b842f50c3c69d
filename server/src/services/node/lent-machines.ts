/** Remembers which machines run agents' computers, because work waits only for those while they are away. */

import type { Store } from '#db/store/index.ts';

const LENT = 'machine:lent:';
/** The value for a machine that was paired with version 0.40 or before, and may have no Docker. */
const UNSURE = 'unsure';

/** Call when it is known whether a machine has Docker. One that has had it may get it back. */
export function noteDocker(store: Store, deviceId: string, hasDocker: boolean): void {
  const entry = store.readSetting(LENT + deviceId);
  if (hasDocker && (entry === null || entry.value === UNSURE)) store.writeSetting(LENT + deviceId);
  if (!hasDocker && entry?.value === UNSURE) store.deleteSetting(LENT + deviceId);
}

/** Whether agents' computers can run on a machine now. Docker starts after the machine, and may end before it. */
export function runsComputers(machine: {
  readonly closed: boolean;
  readonly hello: { docker: boolean };
}): boolean {
  return !machine.closed && machine.hello.docker;
}

/** The device ids of all machines that have offered their Docker, also of those that are gone. */
export function lentMachines(store: Store): string[] {
  return store.heartbeatKeys(LENT).map((key) => key.slice(LENT.length));
}
