import type { Message } from '@norv/shared/records/message';
import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { useScrollKeeper } from '../../ui/layout/scroller.tsx';
import { messageElementId, registerMessageList, showWanted } from '../../widgets/show-message.ts';
import { cutIntoStretches, type Stretch } from './stretches.ts';

/** Number of newest messages that are rendered immediately. They fill most windows. */
const AT_ONCE = 12;
/** Number of newest messages that always stay rendered, so that the browser's own search finds them. */
const ALWAYS = 60;
/**
 * Distances from the visible area, in screen heights: groups nearer than NEAR are rendered, and groups beyond FAR are
 * removed.
 */
const NEAR = 2;
const FAR = 4;
/** Estimated height in pixels of a message that was never rendered. */
const ASSUMED = 120;

/** Highlight animation of a message to which a link or search has led. */
const MARKED = [{ backgroundColor: 'var(--accent-ground)' }, { backgroundColor: 'transparent' }];
const MARK_MS = 1600;

export interface PlacedStretch extends Stretch {
  /** The height of the placeholder, or undefined while the group is rendered. */
  room: number | undefined;
}

/**
 * Renders only the messages near the visible area, so that typing, streaming and leaving the chat stay fast in long
 * chats. Placeholders keep the height of all others. `list` must contain exactly one element per group.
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
    /** Groups in which the person has clicked or typed. They stay rendered to keep their state. */
    used: new WeakSet<Element>(),
  }));
  const stretches = cutIntoStretches(messages, homes).map(({ key, start, end }) => {
    const shown = drawn.has(key) || end > messages.length - AT_ONCE;
    return { key, start, end, room: shown ? undefined : (heights.get(key) ?? (end - start) * ASSUMED) };
  });

  /**
   * Renders all visible groups and the nearest one beyond, and removes at most one distant group. Returns whether
   * anything has changed.
   */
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

  useEffect(
    () =>
      registerMessageList((messageId) => {
        const key = homes.get(messageId);
        if (key === undefined) return false;
        flushSync(() => setDrawn((before) => new Set(before).add(key)));
        const element = document.getElementById(messageElementId(messageId));
        if (!element) return false;
        keeper?.current?.show(element);
        element.animate(MARKED, { duration: MARK_MS, easing: 'ease-in' });
        return true;
      }),
    [homes, keeper],
  );

  // `showWanted` renders synchronously, which React does not allow inside an effect. It must not run after each render,
  // because it would cause the next one itself.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the requested message may be among the new ones
  useEffect(() => queueMicrotask(showWanted), [messages.length, messages[0]?.id]);

  return stretches;
}

function isSelected(element: Element): boolean {
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && selection.containsNode(element, true);
}
