/*
 * Shows one message of a round with its replies beside or over the chat, and lets the person
 * answer there. The thread is filtered out of the chat's loaded messages, so it grows as the store
 * does. If its first message isn't among them, older pages are fetched one after another until it
 * appears, none are left or a request fails. Once the thread holds no unfinished answer, looking
 * at it marks it as seen up to its last message.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { counted } from '@norv/shared/text';
import { useEffect, useMemo, useState } from 'react';
import { loadOlderMessages } from '../../client/loading/loaders.ts';
import { onLook } from '../../client/presence.ts';
import { markSeen } from '../../client/seen.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Loading } from '../../shell/loading.tsx';
import { MessagesSquareIcon } from '../../ui/icons.ts';
import { MessageScroller } from '../../ui/layout/scroller.tsx';
import { useAttachmentQueue } from '../attachments/queue.ts';
import { Composer } from '../composer/composer.tsx';
import { MessageList } from '../messages/message-list.tsx';
import type { OpenChat } from './open-chat.ts';
import { SidePanel } from './side-panel.tsx';
import { isReply } from './threads.ts';
import { useAddFiles } from './use-add-files.ts';
import { DropHint, useFileDrop } from './use-file-drop.tsx';

/** Loads older messages until the thread's first one is there. Returns false if it can't come any more. */
function useLoadedParent(chatId: string, hasParent: boolean): boolean {
  // Changes with each page that arrives and so triggers the next request. `isLoading` stays true
  // between pages, so without this dependency loading would stop after one page. A parent three
  // pages back takes three rounds of the effect.
  const first = useAppStore(({ messages }) => messages[chatId]?.[0]?.id);
  // An unknown value counts as nothing more to load.
  const hasOlder = useAppStore((state) => state.hasOlder[chatId] === true);
  // Isn't reset, so one failed request ends the loading until the panel is mounted again.
  const [failed, setFailed] = useState(false);
  const isLoading = !hasParent && hasOlder && !failed;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each page
  useEffect(() => {
    if (isLoading) loadOlderMessages(chatId).catch(() => setFailed(true));
  }, [chatId, first, isLoading]);
  return isLoading;
}

export interface ThreadPanelProps {
  view: OpenChat;
  /** The message that the thread answers. */
  parentId: string;
}

/** The panel with a message of a round, the replies to it and a composer. */
export function ThreadPanel({ view: { chat, panels }, parentId }: ThreadPanelProps) {
  const messages = useAppStore<readonly Message[]>((state) => state.messages[chat.id] ?? emptyList);
  const members = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const drafts = useAttachmentQueue(chat.id, parentId);
  const addFiles = useAddFiles(chat.id, parentId);
  const { dragging, area } = useFileDrop(addFiles);

  // Replies can be loaded before their parent is, so a thread that isn't empty doesn't prove that
  // the parent is there.
  const thread = useMemo(
    () => messages.filter(({ id, threadId }) => id === parentId || threadId === parentId),
    [messages, parentId],
  );
  const hasParent = thread.some(({ id }) => id === parentId);
  const isLoading = useLoadedParent(chat.id, hasParent);
  const last = thread.at(-1)?.created;
  // An answer that is still being written stays unread if its person leaves.
  const isComplete = thread.every(({ status }) => status !== 'streaming');
  // Runs again when a newer message arrives or an answer is completed, so that `markSeen` gets the
  // current time stamp. The function returned by `onLook` serves as the cleanup of the previous
  // registration.
  useEffect(
    () => onLook((looking) => looking && isComplete && markSeen(parentId, last)),
    [parentId, last, isComplete],
  );
  // Counts less than the list may show: a parent with two answers and one failed message gives "2
  // Antworten".
  const replies = thread.filter((message) => message.id !== parentId && isReply(message)).length;
  // Replies stay hidden until the parent is there. The composer is rendered in all three states,
  // so a text being typed isn't disturbed when loading ends.
  return (
    <SidePanel
      label="Thread"
      icon={<MessagesSquareIcon aria-hidden className="ml-1 text-text-3" />}
      text={counted(replies, 'Antwort', 'Antworten')}
      covers={!panels.beside}
      onClose={() => panels.setThread(null)}
      closeLabel="Thread schließen"
      className="w-96"
    >
      <div {...area} className="relative flex min-h-0 flex-1 flex-col">
        {hasParent ? (
          <MessageScroller label="Thread">
            <MessageList messages={thread} chat={chat} isNorv={false} members={members} threadId={parentId} />
          </MessageScroller>
        ) : isLoading ? (
          <Loading />
        ) : (
          <p className="flex-1 p-6 text-center text-ui text-text-3">Die Nachricht ist nicht mehr da.</p>
        )}
        <Composer chat={chat} running={false} drafts={drafts} addFiles={addFiles} threadId={parentId} />
        {dragging && <DropHint target="den Thread" />}
      </div>
    </SidePanel>
  );
}
