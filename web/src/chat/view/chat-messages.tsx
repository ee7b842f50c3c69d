/*
 * Chooses between a placeholder, a load error, an empty state and the scrollable list, depending
 * on what the store holds for the chat and whether something written here is still on its way. The
 * stored messages pass through filters before they are listed; in a group, the replies are taken
 * from the unfiltered messages and handed over separately as threads. The first page and its
 * loading state come from useFirstPage. A request to show a message inside a thread is caught here
 * to open that thread.
 */
import type { Agent } from '@norv/shared/records/agent';
import { Suspense, useEffect, useMemo } from 'react';
import { byId } from '../../client/lookup.ts';
import { selectHasLoaded, selectTask } from '../../client/selectors.ts';
import { emptyList, getAppState, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { WifiOffIcon } from '../../ui/icons.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { MessageScroller } from '../../ui/layout/scroller.tsx';
import { EmptyState } from '../../widgets/page.tsx';
import { registerMessageList } from '../../widgets/show-message.ts';
import { useOutgoing } from '../composer/outbox.ts';
import { ChatEmptyState } from '../messages/chat-empty-state.tsx';
import { chatColumn } from '../messages/column.ts';
import { MessageList } from '../messages/message-list.tsx';
import { OlderMessages } from './older-messages.tsx';
import type { OpenChat } from './open-chat.ts';
import { mainMessages, threadReplies, withoutEmptyAnswers, withoutTaskCards } from './threads.ts';
import { type FirstPage, useFirstPage } from './use-first-page.ts';
import { useNewMarker } from './use-new-marker.ts';

/** The scrollable message list of the open chat. */
export function ChatMessages({ view }: { view: OpenChat }) {
  const { chat, agent, panels, moderatorLines } = view;
  const isGroup = chat.type === 'group';
  // Undefined means that nothing has loaded yet, while an empty array means a chat without
  // messages. The branches below depend on this difference.
  const loaded = useAppStore(({ messages }) => messages[chat.id]);
  const members = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const page = useFirstPage(chat.id);
  // True while the outbox holds something for this chat.
  const beginning = useOutgoing({ chatId: chat.id }).length > 0;

  // Hide the cards of tasks that the store doesn't have, because they would be empty. The ids are joined to one
  // string so that the selector's result compares by value.
  const missingTasks = useAppStore((state) =>
    (loaded ?? emptyList)
      .flatMap(({ card }) => (card?.type === 'task' && !selectTask(state, card.taskId) ? card.taskId : []))
      .join(' '),
  );
  // The steps run from coarse to fine: in a group first the main messages, then without empty
  // answers, then without the cards of missing tasks. An undefined list passes through unchanged,
  // so "not loaded" stays recognizable. The last step is skipped for an empty string, because
  // splitting that would give one empty id instead of none.
  const messages = useMemo(() => {
    const listed = isGroup && loaded ? mainMessages(loaded, moderatorLines.shown) : loaded;
    const shown = listed && withoutEmptyAnswers(listed);
    return shown && missingTasks ? withoutTaskCards(shown, missingTasks.split(' ')) : shown;
  }, [isGroup, loaded, moderatorLines.shown, missingTasks]);
  // Undefined outside of groups, and then the list gets no threads at all.
  const replies = useMemo(() => (isGroup && loaded ? threadReplies(loaded) : undefined), [isGroup, loaded]);
  const isLoaded = useAppStore((state) => selectHasLoaded(state, chat.id));
  // The marker is told that the chat is ready once the store has it and the first page has ended,
  // not as soon as some messages are there.
  const newFrom = useNewMarker(chat, messages, isLoaded && page.ended);

  // A requested reply needs its thread to be open. The thread's own list then scrolls to the reply.
  const { setThread } = panels;
  // What the registration returns is handed to React as the cleanup, so it runs when the chat
  // changes or the view goes away.
  useEffect(
    () =>
      registerMessageList((messageId) => {
        // Reads the store at the moment of the request. The effect thus needn't depend on the
        // messages and doesn't register anew with each of them.
        const threadId = byId(getAppState().messages[chat.id], messageId)?.threadId;
        if (threadId) setThread(threadId);
        return false;
      }),
    [chat.id, setThread],
  );

  // The list also appears before the chat's earlier messages have loaded, while something that the person has written waits
  // for the connection. Without seeing it there, they would write it again.
  if (!messages && !beginning) {
    // Without an error the first page is still on its way.
    return page.error === null ? <ChatSkeleton view={view} /> : <LoadError page={page} />;
  }
  // Asks for the stored messages and not the filtered ones: a chat whose messages are all hidden
  // by the filters isn't treated as new.
  if (loaded?.length === 0 && !beginning) {
    return (
      <div ref={focusableWhileScrolling} className="flex min-h-0 flex-1 overflow-auto">
        <ChatEmptyState chat={chat} agent={agent} />
      </div>
    );
  }
  return (
    // The code of a card may still be loading.
    <Suspense fallback={<ChatSkeleton view={view} />}>
      <p className="hidden flex-none px-3 py-2 text-ui print:block">
        Gedruckt wird nur der sichtbare Teil. Bitte um eine Word-Datei, um alles zu drucken.
      </p>
      <MessageScroller label="Nachrichten">
        <OlderMessages chatId={chat.id} />
        <MessageList
          messages={messages ?? emptyList}
          chat={chat}
          agent={agent}
          isNorv={chat.type === 'norv'}
          members={isGroup ? members : undefined}
          newFrom={newFrom}
          threads={replies && { replies, open: panels.setThread, openId: panels.thread }}
        />
      </MessageScroller>
    </Suspense>
  );
}

/**
 * The button shows as busy while another attempt is running, and the error text stays visible
 * meanwhile.
 */
function LoadError({ page: { error, loading, retry } }: { page: FirstPage }) {
  return (
    <div role="alert" className="flex min-h-0 flex-1 overflow-auto">
      <EmptyState
        icon={<WifiOffIcon aria-hidden />}
        title="Die Nachrichten ließen sich nicht laden"
        text={error}
        action={
          <Button busy={loading} onClick={retry}>
            Erneut versuchen
          </Button>
        }
      />
    </div>
  );
}

/** A placeholder with the outlines of three messages. */
function ChatSkeleton({ view: { chat } }: { view: OpenChat }) {
  // The outlines sit at the bottom and use the column of the real messages, so that the content
  // moves little when it replaces them.
  return (
    <div role="status" aria-label="Lädt" className="flex min-h-0 flex-1 flex-col justify-end overflow-hidden">
      <div className={`grid gap-7 pb-6 ${chatColumn(chat)}`}>
        <div className="flex gap-3">
          <Skeleton className="size-8 flex-none rounded-full" />
          <div className="grid flex-1 gap-2.5 pt-1">
            <Skeleton className="w-3/4" />
            <Skeleton className="w-1/2" />
          </div>
        </div>
        <Skeleton className="h-11 w-1/3 justify-self-end rounded-bubble" />
        <div className="flex gap-3">
          <Skeleton className="size-8 flex-none rounded-full" />
          <div className="grid flex-1 gap-2.5 pt-1">
            <Skeleton className="w-2/3" />
            <Skeleton className="h-24 rounded-card" />
          </div>
        </div>
      </div>
    </div>
  );
}
