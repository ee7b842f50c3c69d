import { useState } from 'react';
import { loadOlderMessages } from '../../client/loading/loaders.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { StartMark } from '../../ui/layout/scroller.tsx';

/** Stands before the first loaded message and loads older ones when the person scrolls near. */
export function OlderMessages({ chatId }: { chatId: string }) {
  // Before the chat has loaded, its list may hold only what the person has just sent.
  const hasOlder = useAppStore((state) => state.hasOlder[chatId] ?? chatId in state.messages);
  // Keep the space when everything is loaded: removing it above the first message would make the view jump.
  const [hasRoom, setHasRoom] = useState(hasOlder);
  if (hasOlder && !hasRoom) setHasRoom(true);
  if (!hasRoom) return null;
  return (
    <div className="flex h-16 flex-wrap content-center items-center justify-center gap-x-2 px-4 text-center text-label text-text-3">
      {hasOlder && <Loader chatId={chatId} />}
    </div>
  );
}

function Loader({ chatId }: { chatId: string }) {
  const connected = useAppStore((state) => state.connected);
  const [failed, setFailed] = useState(false);
  // Retry automatically when a lost connection has returned.
  if (failed && !connected) setFailed(false);
  if (!connected) return 'Ältere Nachrichten kommen, sobald norvd wieder da ist.';
  if (failed) {
    return (
      <>
        <span role="alert">Ältere Nachrichten ließen sich nicht laden.</span>
        <Button size="xs" onClick={() => setFailed(false)}>
          Erneut versuchen
        </Button>
      </>
    );
  }
  return (
    <>
      <StartMark onNear={() => loadOlderMessages(chatId).catch(() => setFailed(true))} />
      Ältere Nachrichten werden geladen …
    </>
  );
}
