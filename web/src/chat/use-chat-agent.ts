import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { useMemo } from 'react';
import { waitsForApproval } from '../client/rules/chats.ts';
import { selectAgent } from '../client/selectors.ts';
import { useAppStore } from '../client/store.ts';

/**
 * The agent of a chat, with the status to show for that chat. The daemon reports "working" for the whole turn, so the
 * status is replaced by "waiting" while the turn is held by an approval.
 */
export function useChatAgent(chat: Chat): Agent | undefined {
  const agent = useAppStore((state) => selectAgent(state, chat.agentId));
  const waits = useAppStore(({ needsYou }) => waitsForApproval(chat, needsYou));
  return useMemo(() => (agent && waits ? { ...agent, status: 'waiting' } : agent), [agent, waits]);
}
