import { selectDirectChat } from '../../client/selectors.ts';
import { getAppState } from '../../client/store.ts';

/** Returns the id of the person's chat with an agent outside projects, if there is one. */
export function directChatIdOf(agentId: string): string | undefined {
  return selectDirectChat(getAppState(), agentId)?.id;
}
