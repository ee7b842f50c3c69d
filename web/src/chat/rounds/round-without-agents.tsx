import type { Chat } from '@norv/shared/records/chat';
import { AddAgentMenu } from './add-agent-menu.tsx';

/** A notice for a round whose agents were all deleted or removed: it accepts messages, but nobody answers. */
export function RoundWithoutAgents({ chat }: { chat: Chat }) {
  return (
    <>
      <span className="min-w-0">Hier antwortet kein Agent mehr</span>
      <AddAgentMenu chat={chat} className="-my-1 ml-auto" />
    </>
  );
}
