import { selectDirectChat } from '../client/selectors.ts';
import { getAppState } from '../client/store.ts';

/** The chat with an agent outside projects, as far as there is one now. */
export function directChatIdOf(agentId: string): string | undefined {
  return selectDirectChat(getAppState(), agentId)?.id;
}
