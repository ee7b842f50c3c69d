import { INSTANCE_LABEL, instanceId, ownsContainer } from '#services/computers/instance.ts';
import type { Installation } from '#services/installation/record.ts';
import { run } from '#services/installation/run-program.ts';
import { dockerBin } from './programs.ts';

const AGENT_LABEL = 'norv.agent';
const STOP_MS = 120_000;

/**
 * The containers in which this installation's agents work. Other installations may share the same Docker, and theirs
 * are left alone.
 */
export async function agentContainerIds(
  { dataDir, env }: Installation,
  { includeStopped = false } = {},
): Promise<string[]> {
  // As the daemon sees its environment under `norvd run`.
  const instance = instanceId(dataDir, { ...env, ...process.env });
  const format = `{{.ID}}\t{{.Label "${INSTANCE_LABEL}"}}`;
  const all = includeStopped ? ['-a'] : [];
  const { out } = await run(dockerBin(), [
    'ps',
    ...all,
    '--filter',
    `label=${AGENT_LABEL}`,
    '--format',
    format,
  ]);
  return out.split('\n').flatMap((line) => {
    const [id, label] = line.split('\t');
    return id && ownsContainer(instance, label) ? id : [];
  });
}

export async function stopAgentContainers(installation: Installation): Promise<void> {
  const ids = await agentContainerIds(installation);
  if (ids.length > 0) await run(dockerBin(), ['stop', ...ids], { timeout: STOP_MS });
}

/** Removes the stopped ones, too. */
export async function removeAgentContainers(installation: Installation): Promise<void> {
  const ids = await agentContainerIds(installation, { includeStopped: true });
  if (ids.length > 0) await run(dockerBin(), ['rm', '-f', ...ids], { timeout: STOP_MS });
}
