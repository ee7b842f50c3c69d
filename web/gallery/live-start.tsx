import { CeoStart } from '../src/chat/ceo/ceo-start.tsx';
import { useRoute } from '../src/client/router.ts';
import { useAppStore } from '../src/client/store.ts';
import { LiveChat } from './live-chat.tsx';

/** The start screen on a daemon, and then the chat to which it leads. */
export function LiveStart() {
  const { id } = useRoute();
  const ready = useAppStore(({ app }) => app !== null);
  if (!ready) return null;
  if (id) return <LiveChat key={id} chatId={id} />;
  return (
    <main className="flex h-dvh flex-col">
      <CeoStart />
    </main>
  );
}
