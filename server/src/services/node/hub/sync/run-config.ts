import { foldName } from '#base/safe-fs/index.ts';

/** The files from which a harness takes skills, hooks and instructions at the start of a task's run. */
const RUN_CONFIG =
  /(?:^|\/)tasks\/tsk_[^/]+\/(?:\.claude|\.norv-skills|\.agents\/skills|\.grok\/skills|claude\.md|\.mcp\.json)(?:\/|$)/;

/** Letters that fold to those of "tsk_" are all outside ASCII. */
const MAYBE_TASK = /tsk_|[^\0-\x7f]/i;

/**
 * Whether a file belongs to the configuration that the daemon writes into a task's run folder. Changes by an agent on
 * the node must not return, because the next run would start with them.
 */
export function isRunConfig(name: string): boolean {
  // Test with a fast pattern first, because folding names is slow.
  return MAYBE_TASK.test(name) && RUN_CONFIG.test(name.split('/').map(foldName).join('/'));
}
