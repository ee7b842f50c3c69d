/*
 * Renders the row for a chat with several participants. Its second line shows the first of these
 * that exists: who is typing, the status of the round, the last message, or who takes part.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { counted } from '@norv/shared/text';
import { useTypingPeople } from '../../client/events/typing.ts';
import { previewText } from '../../client/format.ts';
import { byId } from '../../client/lookup.ts';
import { chatDisplayName, isDirectMessage } from '../../client/rules/chats.ts';
import { roundStatus } from '../../client/rules/round-status.ts';
import { speakerLabel } from '../../client/rules/rounds.ts';
import { useHasUnread } from '../../client/seen.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { ChatAvatar } from '../../figures/chat-avatar.tsx';
import { peopleTypingLabel } from '../../widgets/records/rounds.tsx';
import { Row } from './row.tsx';
import { type ChatRowProps, DepartmentMark, RowMenu } from './row-parts.tsx';

/** The row of a round, or of a conversation between two people. */
export function GroupChatRow({ chat, tagged, menu, level }: ChatRowProps) {
  const myId = useMyUserId();
  // All agents are needed here, because both the status and the name before the last message are
  // looked up among them.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const typing = peopleTypingLabel(chat, useTypingPeople(chat.id));
  const status = roundStatus(chat, agents, myId);
  return (
    <Row
      to={{ section: 'chats', id: chat.id }}
      level={level}
      figure={<ChatAvatar chat={chat} />}
      title={chatDisplayName(chat, myId)}
      isNew={useHasUnread()(chat)}
      mark={tagged && !isDirectMessage(chat) && <DepartmentMark chat={chat} />}
      time={chat.lastMessage?.created}
      text={
        typing ? (
          `${typing} …`
        ) : status ? (
          <span className={status.tone === 'waiting' ? 'text-waiting' : 'text-working'}>{status.text}</span>
        ) : (
          lastMessageText(chat, agents, myId)
        )
      }
      menu={menu && <RowMenu chat={chat} />}
    />
  );
}

function lastMessageText(chat: Chat, agents: readonly Agent[], myId: string): string {
  if (!chat.lastMessage) return whoTakesPart(chat);
  const { text, author, agentId, userId } = chat.lastMessage;
  // A human message without a user id counts as the person's own. In a conversation between two
  // people, the other one's messages get no name, since nobody else could have written them. An
  // agent that is no longer in the list gives undefined, too.
  const name =
    author === 'human'
      ? !userId || userId === myId
        ? 'Du'
        : isDirectMessage(chat)
          ? undefined
          : speakerLabel(chat, userId)
      : byId(agents, agentId)?.name;
  // With the name Emil and the text "Fertig." this gives "Emil: Fertig."; without a name, only
  // "Fertig." remains.
  return `${name ? `${name}: ` : ''}${previewText(text) || '…'}`;
}

function whoTakesPart(chat: Chat): string {
  if (isDirectMessage(chat)) return 'Direktnachricht';
  // A chat without group data counts as having no participants instead of failing.
  const agents = chat.group?.members.length ?? 0;
  const people = chat.group?.people.length ?? 0;
  // People are counted only if the round has no agents: two agents and three people are described
  // by the agents alone.
  return `Runde · ${agents > 0 ? counted(agents, 'Agent', 'Agenten') : counted(people, 'Mensch', 'Menschen')}`;
}
