/**
 * The rules by which a node protects its machine from the hub. They ship with the node and never come from the hub.
 *
 * The hub may run the system's own containers and nothing else on the node's docker, and its folders exist only inside
 * the mirror folder. Every refusal is a `Denied` with a German reason. `commands.ts` has the allow list as a table; what
 * the hub's computer manager sends must fit into it. The functions here only check and translate: counting, and asking
 * docker, is up to `service/`.
 */

export { type DockerChannel, type Guarded, guardDocker } from './check.ts';
export { type GuardContext, NORV_NAME } from './commands.ts';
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
  hubPathOf,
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
