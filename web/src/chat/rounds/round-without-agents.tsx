import type { Chat } from '@norv/shared/records/chat';
import { AddAgentMenu } from './add-agent-menu.tsx';

/** For a round whose agents have all been deleted or taken out: it takes messages, and nobody would answer. */
export function RoundWithoutAgents({ chat }: { chat: Chat }) {
  return (
    <>
      <span className="min-w-0">Hier antwortet kein Agent mehr</span>
      <AddAgentMenu chat={chat} className="-my-1 ml-auto" />
    </>
  );
}
