import { useState } from 'react';
import { isAtLeast, useAtLeast } from '../../client/viewport.ts';

/** The state of the panels beside the chat. On small windows a panel covers the chat. */
export interface Panels {
  /** The panel of the agent or round is open. */
  open: boolean;
  setOpen: (open: boolean) => void;
  /** The id of the message whose thread is open, or null. An open thread replaces the other panel. */
  thread: string | null;
  setThread: (messageId: string | null) => void;
  /** The window has room for a panel beside the chat. */
  beside: boolean;
}

export function usePanels(): Panels {
  const beside = useAtLeast('large');
  // Separate states for wide and small windows: making the window smaller must not cover the chat with the panel.
  const [openBeside, setOpenBeside] = useState(() => isAtLeast('wide'));
  const [openOver, setOpenOver] = useState(false);
  const [thread, setThread] = useState<string | null>(null);
  return {
    open: thread === null && (beside ? openBeside : openOver),
    setOpen(open) {
      setThread(null);
      if (beside) setOpenBeside(open);
      else setOpenOver(open);
    },
    thread,
    setThread,
    beside,
  };
}
