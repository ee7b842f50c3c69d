import { replaceRoute } from '../../client/router.ts';
import { selectChat } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { useIsNarrow } from '../../client/viewport.ts';
import { Button } from '../../ui/button.tsx';
import { EmptyState } from '../../widgets/page.tsx';
import { CeoStart } from '../ceo/ceo-start.tsx';
import { ChatView } from '../view/chat-view.tsx';
import { ChatList } from './chat-list.tsx';

/** The open chat. While none is open: the start of a new conversation, or the list of all on narrow windows. */
export function ChatsScreen({ chatId }: { chatId: string | undefined }) {
  const chat = useAppStore((state) => selectChat(state, chatId));
  const narrow = useIsNarrow();
  if (chat) return <ChatView key={chat.id} chat={chat} />;
  if (!narrow) return <CeoStart />;
  return chatId ? <Gone /> : <ChatList />;
}

/** A link to a chat that was deleted. Not at once: whoever deletes the open chat is on the way to the next one. */
function Gone() {
  return (
    <EmptyState
      title="Diesen Chat gibt es nicht mehr."
      action={<Button onClick={() => replaceRoute({ section: 'chats' })}>Alle Chats</Button>}
      className="animate-[ui-appear_200ms_400ms_backwards]"
    />
  );
}
