import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { itemElementId } from './inbox-item.tsx';

/**
 * For a list from which cards disappear once they are decided. When the focused card disappears, the focus moves to
 * the next card instead of the top of the page.
 */
export function useNextCardFocus(ids: readonly string[]): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null);
  const focused = useRef<string>(undefined);
  const before = useRef<readonly string[]>(ids);

  useEffect(() => {
    const element = list.current;
    const remember = ({ target }: FocusEvent) => {
      const item = target instanceof Element ? target.closest('article') : null;
      focused.current = before.current.find((id) => itemElementId(id) === item?.id);
    };
    // Removing an element can fire `focusout`, too. The person has moved the focus away only if the element is still
    // in the page.
    const forget = ({ target }: FocusEvent) => {
      queueMicrotask(() => {
        const isThere = target instanceof Node && target.isConnected;
        if (isThere && !element?.contains(document.activeElement)) focused.current = undefined;
      });
    };
    element?.addEventListener('focusin', remember);
    element?.addEventListener('focusout', forget);
    return () => {
      element?.removeEventListener('focusin', remember);
      element?.removeEventListener('focusout', forget);
    };
  }, []);

  useLayoutEffect(() => {
    const place = focused.current ? before.current.indexOf(focused.current) : -1;
    const gone = place >= 0 && !ids.includes(focused.current ?? '');
    const following = before.current.slice(place + 1).find((id) => ids.includes(id)) ?? ids.at(-1);
    before.current = ids;
    if (!gone || !following) return;
    focused.current = undefined;
    if (document.activeElement !== document.body) return;
    const element = document.getElementById(itemElementId(following));
    element?.querySelector<HTMLElement>('[data-card]')?.focus({ preventScroll: true });
    element?.scrollIntoView({ block: 'nearest' });
  });

  return list;
}
