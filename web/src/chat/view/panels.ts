import { useState } from 'react';
import { isAtLeast, useAtLeast } from '../../client/viewport.ts';

/** What stands beside the chat, or covers it on small windows. */
export interface Panels {
  /** The panel of the agent or of the round is in sight. */
  open: boolean;
  setOpen: (open: boolean) => void;
  /** The message whose thread is open. As long as it is, it takes the panel's place. */
  thread: string | null;
  setThread: (messageId: string | null) => void;
  /** There is room for them beside the chat. */
  beside: boolean;
}

export function usePanels(): Panels {
  const beside = useAtLeast('large');
  // Two answers: a window that is made smaller must not suddenly show the panel in place of the chat.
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
