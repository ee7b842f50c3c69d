import { agentContainerIds, removeContainers, stopContainers } from '#services/computers/agent-containers.ts';
import { instanceId } from '#services/computers/instance.ts';
import type { Installation } from '#services/installation/record.ts';
import { dockerBin } from './programs.ts';

export async function stopAgentContainers(installation: Installation): Promise<void> {
  await stopContainers(dockerBin(), await containerIds(installation));
}

/** Removes the stopped ones, too. */
export async function removeAgentContainers(installation: Installation): Promise<void> {
  await removeContainers(dockerBin(), await containerIds(installation, { includeStopped: true }));
}

function containerIds(
  { dataDir, env }: Installation,
  options?: { includeStopped: boolean },
): Promise<string[]> {
  // As the daemon sees its environment under `norvd run`.
  return agentContainerIds(dockerBin(), instanceId(dataDir, { ...env, ...process.env }), options);
}
