import { useState } from 'react';
import { currentRoute, replaceRoute } from '../../client/router.ts';
import { selectChat } from '../../client/selectors.ts';
import { getAppState, useAppStore } from '../../client/store.ts';
import { isAtLeast, useIsNarrow } from '../../client/viewport.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Button } from '../../ui/button.tsx';
import { EmptyState } from '../../widgets/page.tsx';

// A visit begins with one of the three, and waits for that one alone.
const ChatView = lazyView(async () => (await import('../view/chat-view.tsx')).ChatView);
const CeoStart = lazyView(async () => (await import('../ceo/ceo-start.tsx')).CeoStart);
const ChatList = lazyView(async () => (await import('./chat-list.tsx')).ChatList);

/** Loads the view that the address leads to, beside the first request. */
export function preloadChats(): void {
  const { section, id } = currentRoute();
  if (section !== 'chats') return;
  if (id) ChatView.preload();
  else (isAtLeast('tablet') ? CeoStart : ChatList).preload();
}

/** The open chat. While none is open: the start of a new conversation, or the list of all on narrow windows. */
export function ChatsScreen({ chatId }: { chatId: string | undefined }) {
  const chat = useAppStore((state) => selectChat(state, chatId));
  const narrow = useIsNarrow();
  if (chat) return <ChatView key={chat.id} chat={chat} />;
  if (!narrow) return <CeoStart />;
  return chatId ? <Gone /> : <ListOrGreeting />;
}

/** A newcomer has nothing to list yet. Chosen once: their first sentence must not take its own screen away. */
function ListOrGreeting() {
  const [isNew] = useState(() => {
    const [first, ...more] = getAppState().app?.chats ?? [];
    return first?.type === 'norv' && !first.lastMessage && more.length === 0;
  });
  return isNew ? <CeoStart /> : <ChatList />;
}

/** A link to a chat that isn't there. Not at once: whoever deletes the open chat is on the way to the next one. */
function Gone() {
  return (
    <EmptyState
      title="Chat nicht gefunden"
      text="Er wurde gelöscht oder gehört jemand anderem."
      action={<Button onClick={() => replaceRoute({ section: 'chats' })}>Alle Chats</Button>}
      className="animate-[ui-appear_200ms_400ms_backwards]"
    />
  );
}
