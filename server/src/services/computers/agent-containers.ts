/** Finds and stops agents' containers without a manager: for the command line, and before the daemon opens its data. */
import { childEnv } from '#base/processes/child-env.ts';
import { run } from '#base/processes/run-program.ts';
import { INSTANCE_LABEL, ownsContainer } from './instance.ts';

const AGENT_LABEL = 'norv.agent';
const STOP_MS = 120_000;

/**
 * The containers in which the agents of one instance work. Other installations may share the same Docker, and theirs are
 * left alone. Without Docker there are none.
 */
export async function agentContainerIds(
  dockerBin: string,
  instance: string,
  { includeStopped = false } = {},
): Promise<string[]> {
  const all = includeStopped ? ['-a'] : [];
  const format = `{{.ID}}\t{{.Label "${INSTANCE_LABEL}"}}`;
  const filter = ['--filter', `label=${AGENT_LABEL}`];
  const { out } = await run(dockerBin, ['ps', ...all, ...filter, '--format', format], { env: childEnv() });
  return out.split('\n').flatMap((line) => {
    const [id, label] = line.split('\t');
    return id && ownsContainer(instance, label) ? id : [];
  });
}

export async function stopContainers(dockerBin: string, ids: readonly string[]): Promise<void> {
  if (ids.length > 0) await run(dockerBin, ['stop', ...ids], { timeout: STOP_MS, env: childEnv() });
}

export async function removeContainers(dockerBin: string, ids: readonly string[]): Promise<void> {
  if (ids.length > 0) await run(dockerBin, ['rm', '-f', ...ids], { timeout: STOP_MS, env: childEnv() });
}
