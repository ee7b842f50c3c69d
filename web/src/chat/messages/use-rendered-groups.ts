import type { Message } from '@norv/shared/records/message';
import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { useScrollKeeper } from '../../ui/layout/scroller.tsx';
import { messageElementId, registerMessageList, showRequestedMessage } from '../../widgets/show-message.ts';
import { type GroupRange, groupMessages } from './message-groups.ts';

/** Number of newest messages that are rendered immediately. They fill most windows. */
const RENDERED_AT_FIRST = 12;
/** Number of newest messages that always stay rendered, so that the browser's own search finds them. */
const ALWAYS_RENDERED = 60;
/** Groups nearer to the visible area than this are rendered. */
const RENDER_WITHIN_SCREENS = 2;
/** Groups farther away than this are replaced by a placeholder. */
const REMOVE_BEYOND_SCREENS = 4;
/** Estimated height in pixels of a message that was never rendered. */
const MESSAGE_HEIGHT_PX = 120;

/** Highlight animation of a message to which a link or search has led. */
const HIGHLIGHT = [{ backgroundColor: 'var(--accent-ground)' }, { backgroundColor: 'transparent' }];
const HIGHLIGHT_MS = 1600;

export interface RenderedGroup extends GroupRange {
  /** The height of the placeholder, or undefined while the group is rendered. */
  placeholderHeight: number | undefined;
}

/**
 * Renders only the messages near the visible area, so that typing, streaming and leaving the chat stay fast in long
 * chats. Placeholders keep the height of all others. `list` must contain exactly one element per group.
 */
export function useRenderedGroups(
  messages: readonly Message[],
  list: RefObject<HTMLElement | null>,
): RenderedGroup[] {
  const keeper = useScrollKeeper();
  const [rendered, setRendered] = useState<ReadonlySet<string>>(new Set());
  const [{ groupKeys, heights, used }] = useState(() => ({
    groupKeys: new Map<string, string>(),
    heights: new Map<string, number>(),
    /** Groups in which the person has clicked or typed. They stay rendered to keep their state. */
    used: new WeakSet<Element>(),
  }));
  const groups = groupMessages(messages, groupKeys).map(({ key, start, end }) => {
    const shown = rendered.has(key) || end > messages.length - RENDERED_AT_FIRST;
    return {
      key,
      start,
      end,
      placeholderHeight: shown ? undefined : (heights.get(key) ?? (end - start) * MESSAGE_HEIGHT_PX),
    };
  });

  /**
   * Renders all visible groups and the nearest one beyond, and removes at most one distant group. Returns whether
   * anything has changed.
   */
  const updateRendered = useEffectEvent((view: Element): boolean => {
    const visibleArea = view.getBoundingClientRect();
    const next = new Set(rendered);
    let nearest: { key: string; screens: number } | undefined;
    let distant: string | undefined;
    for (const [index, { key, end, placeholderHeight }] of groups.entries()) {
      const element = list.current?.children[index];
      if (!element) continue;
      const { top, bottom, height } = element.getBoundingClientRect();
      const screens = Math.max(visibleArea.top - bottom, top - visibleArea.bottom) / visibleArea.height;
      const always = end > messages.length - ALWAYS_RENDERED;
      if (placeholderHeight === undefined) {
        next.add(key);
        heights.set(key, height);
        if (screens > REMOVE_BEYOND_SCREENS && !always && !used.has(element) && !isSelected(element))
          distant = key;
      } else if (screens < 0) next.add(key);
      else if (
        (screens < RENDER_WITHIN_SCREENS || always) &&
        screens < (nearest?.screens ?? Number.POSITIVE_INFINITY)
      ) {
        nearest = { key, screens };
      }
    }
    if (nearest) next.add(nearest.key);
    if (next.size === rendered.size && distant === undefined) return false;
    if (distant !== undefined) next.delete(distant);
    flushSync(() => setRendered(next));
    return true;
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new message may change which groups are near
  useEffect(() => {
    const scroller = keeper?.current;
    const element = list.current;
    if (!scroller || !element) return;
    let frame: number | undefined;
    const scheduleUpdate = () => {
      frame ??= requestAnimationFrame(() => {
        frame = undefined;
        scroller.settle();
        if (!updateRendered(scroller.view)) return;
        scroller.settle(true);
        scheduleUpdate();
      });
    };
    const markUsed = ({ target }: Event) => {
      const group = [...element.children].find((child) => target instanceof Node && child.contains(target));
      if (group) used.add(group);
    };
    const listening = new AbortController();
    const { signal } = listening;
    scroller.view.addEventListener('scroll', scheduleUpdate, { passive: true, signal });
    window.addEventListener('resize', scheduleUpdate, { signal });
    for (const type of ['click', 'input', 'focusin', 'play']) {
      element.addEventListener(type, markUsed, { capture: true, signal });
    }
    scheduleUpdate();
    return () => {
      listening.abort();
      if (frame !== undefined) cancelAnimationFrame(frame);
    };
  }, [keeper, list, used, messages.length, messages[0]?.id]);

  useEffect(
    () =>
      registerMessageList((messageId) => {
        const key = groupKeys.get(messageId);
        if (key === undefined) return false;
        flushSync(() => setRendered((before) => new Set(before).add(key)));
        const element = document.getElementById(messageElementId(messageId));
        if (!element) return false;
        keeper?.current?.show(element);
        element.animate(HIGHLIGHT, { duration: HIGHLIGHT_MS, easing: 'ease-in' });
        return true;
      }),
    [groupKeys, keeper],
  );

  // `showRequestedMessage` renders synchronously, which React does not allow inside an effect. It must not run after
  // each render, because it would cause the next one itself.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the requested message may be among the new ones
  useEffect(() => queueMicrotask(showRequestedMessage), [messages.length, messages[0]?.id]);

  return groups;
}

function isSelected(element: Element): boolean {
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && selection.containsNode(element, true);
}
