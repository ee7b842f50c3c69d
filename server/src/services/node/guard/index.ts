/**
 * The rules that protect a node's machine from the hub. They are part of the node's program and never come from the
 * hub.
 *
 * The hub may use the node's docker only for the system's own containers, and can reach only folders in the mirror
 * folder. Every refusal is a `Denied` with a German reason. `commands.ts` contains the allow list, which must cover all
 * calls of the hub's computer manager. This folder only checks and translates arguments; `service/` runs docker and
 * counts containers.
 */

export { type DockerChannel, type Guarded, guardDocker } from './check.ts';
export { NORV_NAME } from './commands.ts';
export { Denied } from './denied.ts';
export {
  countNorvNames,
  MAX_NORV_CONTAINERS,
  NORV_PORTS_QUERY,
  norvPortsFrom,
  startEnv,
} from './listings.ts';
export {
  ensureWorkFolder,
  type Mirror,
  mirrorBind,
  mirrorDir,
  mirrorReach,
  mirrorRoot,
} from './mirror.ts';
export {
  checkStartMounts,
  foreignMounts,
  MOUNTS_FORMAT,
  mountSources,
  VOLUME_FORMAT,
  volumeBindDevice,
} from './mounts.ts';
