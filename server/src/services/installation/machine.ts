import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';

export interface Machine {
  platform: NodeJS.Platform;
  home: string;
  /** The user id whose rights this process has; null on systems without user ids. */
  uid: number | null;
}

/**
 * Describes the machine and its user. The command line and `record.ts` use only this function for that, so that tests
 * on Linux can simulate a Mac.
 */
export function thisMachine(): Machine {
  return { platform: process.platform, home: homedir(), uid: process.geteuid?.() ?? null };
}

export function isRoot(): boolean {
  return thisMachine().uid === 0;
}

/** The home folders of this user and, under `sudo`, of the person who called it. */
export function ownHomes(): string[] {
  const { home } = thisMachine();
  const { SUDO_UID } = process.env;
  if (!SUDO_UID) return [home];
  const accounts = readFileSync('/etc/passwd', 'utf8').split('\n');
  const caller = accounts.map((line) => line.split(':')).find(([, , uid]) => uid === SUDO_UID);
  return caller?.[5] ? [home, caller[5]] : [home];
}
