import type { Message } from '@norv/shared/records/message';
import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { registerMessageList, showWanted } from '../../widgets/show-message.ts';

/** Enough for the tallest window. */
const FIRST = 30;
/** As many as can be drawn without holding up the person's typing. */
const STEP = 25;
/** So many are drawn even if nobody scrolls up. */
const ALWAYS = 100;

export interface DrawnMessages {
  /** How many messages at the beginning of the list aren't drawn. */
  hidden: number;
  drawMore: () => void;
}

/**
 * A long list is drawn from its end, and further up as the person comes near. What was drawn stays. `upTo` and messages
 * that somebody wants to see are drawn at once.
 */
export function useDrawnMessages(
  messages: readonly Message[],
  upTo: string | null | undefined,
): DrawnMessages {
  // A time and not an id: the message that was the first one may be gone.
  const [from, setFrom] = useState<string>();
  const reached = from === undefined ? -1 : messages.findIndex(({ created }) => created >= from);
  const wanted = upTo ? messages.findIndex(({ id }) => id === upTo) : -1;
  const start = reached >= 0 ? reached : Math.max(0, messages.length - FIRST);
  const hidden = wanted >= 0 ? Math.min(start, wanted) : start;

  const drawFrom = (index: number) => setFrom(messages[Math.max(0, index)]?.created);
  if (reached < 0 && messages.length > 0) drawFrom(hidden);

  useEffect(() => {
    if (hidden === 0 || messages.length - hidden >= ALWAYS) return;
    const frame = requestAnimationFrame(() => drawFrom(hidden - STEP));
    return () => cancelAnimationFrame(frame);
  });

  useEffect(() => {
    // Outside the drawing that has just ended, so that it can draw at once.
    queueMicrotask(showWanted);
    return registerMessageList((messageId) => {
      const index = messages.findIndex(({ id }) => id === messageId);
      if (index < 0) return false;
      flushSync(() => setFrom(messages[Math.max(0, index - FIRST)]?.created));
      return true;
    });
  }, [messages]);

  return { hidden, drawMore: () => drawFrom(hidden - STEP) };
}
