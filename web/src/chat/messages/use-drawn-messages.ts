import type { Message } from '@norv/shared/records/message';
import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { useScrollKeeper } from '../../ui/scroller.tsx';
import { messageElementId, registerMessageList, showWanted } from '../../widgets/show-message.ts';
import { cutIntoStretches, type Stretch } from './stretches.ts';

/** The newest messages are drawn as soon as they are there: enough for most windows. */
const AT_ONCE = 12;
/** So many of the newest stay on the page, where the browser's own search finds them. */
const ALWAYS = 60;
/** In screens from the view: what comes nearer than the first is drawn, what is beyond the second goes. */
const NEAR = 2;
const FAR = 4;
/** The height of a message that was never drawn, in pixels. */
const ASSUMED = 120;

/** How a message looks for a moment to which somebody was led. */
const MARKED = [{ backgroundColor: 'var(--accent-ground)' }, { backgroundColor: 'transparent' }];
const MARK_MS = 1600;

export interface PlacedStretch extends Stretch {
  /** The room that is kept for it while it isn't drawn. */
  room: number | undefined;
}

/**
 * Only the messages around the view are on the page, so that a key, a word and leaving the chat cost the same however
 * long it is. The others keep their room. `list` holds one element for each stretch, and nothing else.
 */
export function useDrawnMessages(
  messages: readonly Message[],
  list: RefObject<HTMLElement | null>,
): PlacedStretch[] {
  const keeper = useScrollKeeper();
  const [drawn, setDrawn] = useState<ReadonlySet<string>>(new Set());
  const [{ homes, heights, used }] = useState(() => ({
    homes: new Map<string, string>(),
    heights: new Map<string, number>(),
    /** The person has done something in them, which has to be there when they come back. */
    used: new WeakSet<Element>(),
  }));
  const stretches = cutIntoStretches(messages, homes).map(({ key, start, end }) => {
    const shown = drawn.has(key) || end > messages.length - AT_ONCE;
    return { key, start, end, room: shown ? undefined : (heights.get(key) ?? (end - start) * ASSUMED) };
  });

  /** Draws what is in sight and one stretch more, and takes one away. Answers whether anything has changed. */
  const step = useEffectEvent((view: Element): boolean => {
    const sight = view.getBoundingClientRect();
    const next = new Set(drawn);
    let nearest: { key: string; screens: number } | undefined;
    let far: string | undefined;
    for (const [index, { key, end, room }] of stretches.entries()) {
      const element = list.current?.children[index];
      if (!element) continue;
      const { top, bottom, height } = element.getBoundingClientRect();
      const screens = Math.max(sight.top - bottom, top - sight.bottom) / sight.height;
      const always = end > messages.length - ALWAYS;
      if (room === undefined) {
        next.add(key);
        heights.set(key, height);
        if (screens > FAR && !always && !used.has(element) && !isSelected(element)) far = key;
      } else if (screens < 0) next.add(key);
      else if ((screens < NEAR || always) && screens < (nearest?.screens ?? Number.POSITIVE_INFINITY)) {
        nearest = { key, screens };
      }
    }
    if (nearest) next.add(nearest.key);
    if (next.size === drawn.size && far === undefined) return false;
    if (far !== undefined) next.delete(far);
    flushSync(() => setDrawn(next));
    return true;
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: with each new message there may be something to do
  useEffect(() => {
    const scroller = keeper?.current;
    const element = list.current;
    if (!scroller || !element) return;
    let frame: number | undefined;
    const review = () => {
      frame ??= requestAnimationFrame(() => {
        frame = undefined;
        scroller.settle();
        if (!step(scroller.view)) return;
        scroller.settle();
        review();
      });
    };
    const use = ({ target }: Event) => {
      const stretch = [...element.children].find((child) => target instanceof Node && child.contains(target));
      if (stretch) used.add(stretch);
    };
    const listening = new AbortController();
    const { signal } = listening;
    scroller.view.addEventListener('scroll', review, { passive: true, signal });
    window.addEventListener('resize', review, { signal });
    for (const type of ['click', 'input', 'focusin', 'play']) {
      element.addEventListener(type, use, { capture: true, signal });
    }
    review();
    return () => {
      listening.abort();
      if (frame !== undefined) cancelAnimationFrame(frame);
    };
  }, [keeper, list, used, messages.length, messages[0]?.id]);

  useEffect(() => {
    // Outside the drawing that has just ended, so that it can draw at once.
    queueMicrotask(showWanted);
    return registerMessageList((messageId) => {
      const key = homes.get(messageId);
      if (key === undefined) return false;
      flushSync(() => setDrawn((before) => new Set(before).add(key)));
      const element = document.getElementById(messageElementId(messageId));
      if (!element) return false;
      keeper?.current?.show(element);
      element.animate(MARKED, { duration: MARK_MS, easing: 'ease-in' });
      return true;
    });
  });

  return stretches;
}

function isSelected(element: Element): boolean {
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && selection.containsNode(element, true);
}
