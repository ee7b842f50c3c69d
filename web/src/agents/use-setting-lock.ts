import type { Agent } from '@norv/shared/records/agent';
import { settingLock } from '@norv/shared/team/agent-rights';
import { useMyUserId } from '../client/selectors.ts';

/** Returns why this person may not change a setting of the agent, or null. */
export function useSettingLock(agent: Agent, field: keyof Agent | 'memory'): string | null {
  return settingLock(agent, field, useMyUserId());
}
