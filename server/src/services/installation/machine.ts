import { homedir } from 'node:os';

export interface Machine {
  platform: NodeJS.Platform;
  home: string;
  /** The user id whose rights this process has; null on systems without user ids. */
  uid: number | null;
}

/**
 * The machine and its user. The command line and the installation record read them only here, so that tests can run
 * the ways of a Mac on Linux.
 */
export function thisMachine(): Machine {
  return { platform: process.platform, home: homedir(), uid: process.geteuid?.() ?? null };
}

export function isRoot(): boolean {
  return thisMachine().uid === 0;
}
