import { useState } from 'react';
import { currentRoute, replaceRoute } from '../../client/router.ts';
import { selectChat } from '../../client/selectors.ts';
import { getAppState, useAppStore } from '../../client/store.ts';
import { isAtLeast, useIsNarrow } from '../../client/viewport.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../widgets/page.tsx';

// Three separate bundles, because the page first shows only one of these views.
const ChatView = lazyView(async () => (await import('../view/chat-view.tsx')).ChatView);
const CeoStart = lazyView(async () => (await import('../ceo/ceo-start.tsx')).CeoStart);
const ChatList = lazyView(async () => (await import('./chat-list.tsx')).ChatList);

/** Starts loading the view for the current address while the first request is running. */
export function preloadChats(): void {
  const { section, id } = currentRoute();
  if (section !== 'chats') return;
  if (id) ChatView.preload();
  else (isAtLeast('tablet') ? CeoStart : ChatList).preload();
}

/** Shows the open chat. Without one it shows the start screen, or the chat list on narrow windows. */
export function ChatsScreen({ chatId }: { chatId: string | undefined }) {
  const chat = useAppStore((state) => selectChat(state, chatId));
  const narrow = useIsNarrow();
  if (chat) return <ChatView key={chat.id} chat={chat} />;
  if (!narrow) return <CeoStart />;
  return chatId ? <ChatNotFound /> : <ListOrGreeting />;
}

/**
 * The chat list, or the start screen for people without any conversation. Decided once per visit, so that the first
 * message doesn't replace the screen on which it is written.
 */
function ListOrGreeting() {
  const [isNew] = useState(() => {
    const [first, ...more] = getAppState().app?.chats ?? [];
    return first?.type === 'norv' && !first.lastMessage && more.length === 0;
  });
  return isNew ? <CeoStart /> : <ChatList />;
}

/**
 * Shown for a chat that doesn't exist. It appears with a delay, because after deleting the open chat the page is
 * about to show another one.
 */
function ChatNotFound() {
  return (
    <EmptyState
      title="Chat nicht gefunden"
      text="Er wurde gelöscht oder gehört jemand anderem."
      action={<Button onClick={() => replaceRoute({ section: 'chats' })}>Alle Chats</Button>}
      className="animate-[ui-appear_200ms_400ms_backwards]"
    />
  );
}
