import type { Message } from '@norv/shared/records/message';
import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { useShowInScroller } from '../../ui/scroller.tsx';
import { messageElementId, registerMessageList, showWanted } from '../../widgets/show-message.ts';

/** Enough for the tallest window. */
const FIRST = 30;
/** As many as can be drawn without holding up the person's typing. */
const STEP = 25;
/** So many are drawn even if nobody scrolls up. */
const ALWAYS = 100;
/** More than this don't come into one stretch. */
const STRETCH = 50;

/** How a message looks for a moment to which somebody was led. */
const MARKED = [{ backgroundColor: 'var(--accent-ground)' }, { backgroundColor: 'transparent' }];
const MARK_MS = 1600;

/** Messages that were drawn together, from `start` up to, but not with, `end`. */
export interface Stretch {
  key: string;
  start: number;
  end: number;
}

export interface DrawnMessages {
  stretches: readonly Stretch[];
  /** There are messages before the first drawn one. */
  hasMore: boolean;
  drawMore: () => void;
}

/**
 * A long list is drawn from its end, and further up as the person comes near; `upTo`, and messages that somebody wants to
 * see, at once. What was drawn stays, and stays in its stretch: a browser handles a hundred stretches of which it sees
 * one or two much faster than all their messages.
 */
export function useDrawnMessages(
  messages: readonly Message[],
  upTo: string | null | undefined,
): DrawnMessages {
  // Where the stretches begin, by time: the message that was the first one of a stretch may be gone.
  const [starts, setStarts] = useState<readonly string[]>([]);
  const stretches = cutAt(messages, starts);
  const first = stretches[0]?.start ?? messages.length;
  const last = stretches.at(-1);

  const drawFrom = (index: number) => {
    const start = messages[Math.max(0, index)]?.created;
    if (start !== undefined) setStarts([start, ...starts.filter((other) => other > start)]);
  };
  const wanted = upTo ? messages.findIndex(({ id }) => id === upTo) : -1;
  const newest = messages.at(-1);
  if (wanted >= 0 && wanted < first) drawFrom(wanted);
  else if (!last) drawFrom(messages.length - FIRST);
  // The newest message has just come, so it isn't drawn anywhere yet.
  else if (newest && last.end - last.start > STRETCH) setStarts([...starts, newest.created]);

  useEffect(() => {
    if (first === 0 || messages.length - first >= ALWAYS) return;
    const frame = requestAnimationFrame(() => drawFrom(first - STEP));
    return () => cancelAnimationFrame(frame);
  });

  const goTo = useShowInScroller();
  useEffect(() => {
    // Outside the drawing that has just ended, so that it can draw at once.
    queueMicrotask(showWanted);
    return registerMessageList((messageId) => {
      const index = messages.findIndex(({ id }) => id === messageId);
      if (index < 0) return false;
      if (index < first) flushSync(() => drawFrom(index - FIRST));
      const element = document.getElementById(messageElementId(messageId));
      if (!element) return false;
      goTo(element);
      element.animate(MARKED, { duration: MARK_MS, easing: 'ease-in' });
      return true;
    });
  });

  return { stretches, hasMore: first > 0, drawMore: () => drawFrom(first - STEP) };
}

function cutAt(messages: readonly Message[], starts: readonly string[]): Stretch[] {
  const stretches: Stretch[] = [];
  let index = 0;
  for (const start of starts) {
    while (index < messages.length && (messages[index]?.created ?? '') < start) index++;
    const before = stretches.at(-1);
    if (before) before.end = index;
    if (index < messages.length) stretches.push({ key: start, start: index, end: messages.length });
  }
  return stretches.filter(({ start, end }) => end > start);
}
