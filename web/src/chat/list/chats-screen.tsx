import type { Chat } from '@norv/shared/records/chat';
import { useEffect } from 'react';
import { chatDisplayName } from '../../client/chats.ts';
import { loadMessages, loadOlderMessages } from '../../client/loaders.ts';
import { navigateBack } from '../../client/router.ts';
import { selectAgent, selectChat, useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { MessageScroller } from '../../ui/scroller.tsx';
import { PageHeader } from '../../widgets/page.tsx';
import { useAttachmentQueue } from '../attachments/queue.ts';
import { CeoStart } from '../ceo/ceo-start.tsx';
import { Composer } from '../composer/composer.tsx';
import { ChatEmptyState } from '../messages/chat-empty-state.tsx';
import { MessageList } from '../messages/message-list.tsx';
import { markChatSeen } from '../seen.ts';

/** The open chat; while none is open, the start of a new conversation. */
export function ChatsScreen({ chatId }: { chatId: string | undefined }) {
  const chat = useAppStore((state) => selectChat(state, chatId));
  return chat ? <OpenChat key={chat.id} chat={chat} /> : <CeoStart />;
}

function OpenChat({ chat }: { chat: Chat }) {
  const { id } = chat;
  const agent = useAppStore((state) => selectAgent(state, chat.agentId));
  const agents = useAppStore(({ app }) => app?.agents);
  const messages = useAppStore((state) => state.messages[id]);
  const hasOlder = useAppStore((state) => state.hasOlder[id]);
  const drafts = useAttachmentQueue(id);
  const name = chatDisplayName(chat, useMyUserId());

  useEffect(() => void loadMessages(id).catch(() => {}), [id]);
  useEffect(() => markChatSeen(id, chat.lastMessage?.created), [id, chat.lastMessage?.created]);

  const addFiles = (files: readonly File[]) => {
    for (const file of files) void drafts.add(file, { name: file.name || 'datei' });
  };
  return (
    <>
      <PageHeader title={name} onBack={() => navigateBack({ section: 'chats' })} backOnNarrowOnly />
      {messages?.length === 0 ? (
        <div className="flex min-h-0 flex-1 overflow-auto">
          <ChatEmptyState chat={chat} agent={agent} />
        </div>
      ) : (
        <MessageScroller label="Nachrichten">
          <MessageList
            messages={messages ?? emptyList}
            chat={chat}
            agent={agent}
            isNorv={chat.type === 'norv'}
            members={chat.type === 'group' ? agents : undefined}
            onNearStart={hasOlder ? () => void loadOlderMessages(id) : undefined}
          />
        </MessageScroller>
      )}
      <Composer
        chat={chat}
        agent={agent}
        running={messages?.some(({ status }) => status === 'streaming') ?? false}
        drafts={drafts}
        addFiles={addFiles}
      />
    </>
  );
}
