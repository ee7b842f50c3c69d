import type { MachineName } from '@norv/shared/installation/machine-name';
import { isServer } from './mode.ts';

const IS_MAC = process.platform === 'darwin';

/** The German word for this machine. */
export function machineName(): MachineName {
  if (IS_MAC) return 'Mac';
  return isServer() ? 'Server' : 'Rechner';
}

/** The program that people start so that Docker runs. */
export const DOCKER_APP = IS_MAC ? 'OrbStack' : 'Docker';

/** The name of Docker in texts for people. On a Mac, many people know it only through OrbStack. */
export const DOCKER_NAME = IS_MAC ? 'Docker/OrbStack' : 'Docker';
