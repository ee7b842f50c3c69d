import type { MachineName } from '@norv/shared/machine-name';
import { isServer } from './mode.ts';

const IS_MAC = process.platform === 'darwin';

/** What texts call this machine. */
export function machineName(): MachineName {
  if (IS_MAC) return 'Mac';
  return isServer() ? 'Server' : 'Rechner';
}

/** The program that people start so that Docker runs. */
export const DOCKER_APP = IS_MAC ? 'OrbStack' : 'Docker';

/** What texts call Docker where a Mac's owner knows it by that program. */
export const DOCKER_NAME = IS_MAC ? 'Docker/OrbStack' : 'Docker';
