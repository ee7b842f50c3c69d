import { selectChat } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { CeoStart } from '../ceo/ceo-start.tsx';
import { ChatView } from '../view/chat-view.tsx';

/** The open chat; while none is open, the start of a new conversation, or the list of all chats on a phone. */
export function ChatsScreen({ chatId }: { chatId: string | undefined }) {
  const chat = useAppStore((state) => selectChat(state, chatId));
  return chat ? <ChatView key={chat.id} chat={chat} /> : <CeoStart />;
}
