/*
 * Joins the message list and the composer of one chat, both fed from the store. Once the chat is
 * found there, an effect loads its messages. Dropped files go through `addFiles` into the same
 * attachment queue that the composer receives.
 */
import { useEffect } from 'react';
import { useAttachmentQueue } from '../src/chat/attachments/queue.ts';
import { Composer } from '../src/chat/composer/composer.tsx';
import { useOutgoing } from '../src/chat/composer/outbox.ts';
import { ChatEmptyState } from '../src/chat/messages/chat-empty-state.tsx';
import { MessageList } from '../src/chat/messages/message-list.tsx';
import { loadMessages, loadOlderMessages } from '../src/client/loaders.ts';
import { selectAgent, selectChat } from '../src/client/selectors.ts';
import { emptyList, useAppStore } from '../src/client/store.ts';
import { MessageScroller } from '../src/ui/scroller.tsx';
import { showMessage } from '../src/widgets/show-message.ts';

/** Messages and composer of one chat of the daemon, with nothing around them. It begins at `messageId`, if given. */
export function LiveChat({ chatId, messageId }: { chatId: string; messageId: string | null }) {
  const chat = useAppStore((state) => selectChat(state, chatId));
  const agent = useAppStore((state) => selectAgent(state, chat?.agentId));
  const agents = useAppStore(({ app }) => app?.agents);
  // Left undefined without a fallback, so that messages not yet present differ from an empty chat:
  // only a list of length 0 can bring up the empty state.
  const messages = useAppStore((state) => state.messages[chatId]);
  const hasOlder = useAppStore((state) => state.hasOlder[chatId]);
  const drafts = useAttachmentQueue(chatId);
  // Something in the outbox already counts as a start, so the message list replaces the empty
  // state before the first message is stored.
  const beginning = useOutgoing({ chatId }).length > 0;
  // The effect depends on this boolean rather than on `chat`, so a new object for the same chat
  // doesn't load the messages again.
  const found = chat !== undefined;
  useEffect(() => {
    if (found) void loadMessages(chatId);
  }, [found, chatId]);
  useEffect(() => {
    if (messageId) showMessage(messageId);
  }, [messageId]);
  if (!chat) return null;

  const addFiles = (files: readonly File[]) => {
    // A file without a name is queued as 'datei'. The additions aren't awaited, so one file
    // doesn't hold up the next.
    for (const file of files) void drafts.add(file, { name: file.name || 'datei' });
  };
  const isGroup = chat.type === 'group';
  return (
    <main
      className="flex h-dvh flex-col"
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // Otherwise the browser would handle the dropped file itself, for instance by opening it
        // in place of the page.
        event.preventDefault();
        addFiles([...event.dataTransfer.files]);
      }}
    >
      {messages?.length === 0 && !beginning ? (
        <div className="flex flex-1 overflow-auto">
          <ChatEmptyState chat={chat} agent={agent} />
        </div>
      ) : (
        <MessageScroller label="Nachrichten">
          <MessageList
            messages={messages ?? emptyList}
            chat={chat}
            agent={agent}
            isNorv={chat.type === 'norv'}
            members={isGroup ? agents : undefined}
            onNearStart={hasOlder ? () => void loadOlderMessages(chatId) : undefined}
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
    </main>
  );
}
