/*
 * Shows a chat's messages beside the store's `needsYou` list, both drawn by `MessageCard`. Nothing
 * is rendered or requested until the store holds `app`; then the effect loads the chat, and its
 * messages arrive through the store.
 */
import { useEffect } from 'react';
import { MessageCard } from '../src/cards/message-card.tsx';
import { loadMessages } from '../src/client/loading/loaders.ts';
import { CardDisplayContext } from '../src/client/selectors.ts';
import { emptyList, useAppStore } from '../src/client/store.ts';

/** The cards of a real chat, and next to them the cards that wait for the person. */
export function LiveCards({ chatId }: { chatId: string }) {
  const loaded = useAppStore(({ app }) => app !== null);
  // The shared `emptyList` keeps the selector's result identical between calls, where a new array
  // would look like a change each time.
  const messages = useAppStore((state) => state.messages[chatId] ?? emptyList);
  const needsYou = useAppStore((state) => state.needsYou);
  useEffect(() => {
    if (loaded) void loadMessages(chatId);
  }, [loaded, chatId]);
  // Stays below the hooks, which React needs in the same order on each render.
  if (!loaded) return null;
  return (
    <main className="grid items-start gap-6 p-6 md:grid-cols-2">
      <section aria-label="Chat" className="grid gap-4">
        <CardDisplayContext value="setting">
          {messages.map((message) => (
            <MessageCard key={message.id} message={message} />
          ))}
        </CardDisplayContext>
      </section>
      <section aria-label="Braucht dich" className="grid gap-4">
        {needsYou.map((message) => (
          <MessageCard key={message.id} message={message} />
        ))}
      </section>
    </main>
  );
}
