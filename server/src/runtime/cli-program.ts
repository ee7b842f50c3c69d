import type { Execution } from './adapter.ts';
import { hostPlace } from './host-place.ts';

/** Where the process of a run starts, and by which command. */
export interface CliProgram {
  place: Execution;
  command: string;
}

/**
 * Codex and Grok run in containers, whose image brings them. On the host they run only for development, with the path
 * of a CLI. Null: not at all.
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
