import type { Execution } from './adapter.ts';
import { hostPlace } from './host-place.ts';

/** The place where a run's process starts, and its command. */
export interface CliProgram {
  place: Execution;
  command: string;
}

/**
 * Returns where and how to start Codex or Grok. They run in containers, whose image contains them. On the host they run
 * only if the path of a CLI is configured, for development. Null if neither is possible.
 */
export function cliProgram(
  name: 'codex' | 'grok',
  execution: Execution | undefined,
  bin: string | undefined,
  hostRoots: () => string[] | undefined,
): CliProgram | null {
  if (execution?.location === 'container') return { place: execution, command: name };
  return bin ? { place: execution ?? hostPlace({ mountRoots: hostRoots() }), command: bin } : null;
}
