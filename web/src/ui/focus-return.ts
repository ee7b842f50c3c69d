import { useRef } from 'react';

/** What had the focus or was pressed lately, the newest last. */
const recent: HTMLElement[] = [];
const KEPT = 8;

if (typeof document !== 'undefined') {
  document.addEventListener('focusin', ({ target }) => remember(target), true);
  // Not every browser focuses a button that is clicked.
  document.addEventListener('pointerdown', ({ target }) => remember(target), true);
}

function remember(target: EventTarget | null): void {
  const element =
    target instanceof Element ? target.closest<HTMLElement>('a, button, input, textarea, [tabindex]') : null;
  if (!element || element === recent.at(-1)) return;
  recent.push(element);
  if (recent.length > KEPT) recent.shift();
}

/**
 * For a layer that no button of its own opens: a shortcut did, or an entry of a menu that is gone by then. When it
 * closes, the focus returns to the last place that is still there.
 */
export function useFocusReturn() {
  const before = useRef<HTMLElement[]>([]);
  return {
    onOpenAutoFocus(): void {
      before.current = [...recent];
    },
    onCloseAutoFocus(event: Event): void {
      // What the person chose there may have taken the focus already, such as a field to write in.
      if (document.activeElement && document.activeElement !== document.body) {
        event.preventDefault();
        return;
      }
      const place = before.current.findLast((element) => element.isConnected && element.checkVisibility());
      if (!place) return;
      event.preventDefault();
      place.focus({ preventScroll: true });
    },
  };
}
