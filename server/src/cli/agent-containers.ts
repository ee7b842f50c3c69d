import { agentContainerIds, removeContainers, stopContainers } from '#services/computers/agent-containers.ts';
import { instanceId } from '#services/computers/instance.ts';
import type { Installation } from '#services/installation/record.ts';
import { dockerBin } from './programs.ts';

export async function stopAgentContainers(installation: Installation): Promise<void> {
  await stopContainers(dockerBin(), await containerIds(installation));
}

/** Removes all containers of agents, including stopped ones. */
export async function removeAgentContainers(installation: Installation): Promise<void> {
  await removeContainers(dockerBin(), await containerIds(installation, { includeStopped: true }));
}

function containerIds(
  { dataDir, env }: Installation,
  options?: { includeStopped: boolean },
): Promise<string[]> {
  // Combine the environments in the same way as the daemon does under `norvd run`.
  return agentContainerIds(dockerBin(), instanceId(dataDir, { ...env, ...process.env }), options);
}
