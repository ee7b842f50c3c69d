import { useRef } from 'react';

/** The elements that were last focused or clicked, newest last. */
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
 * Returns the focus when a dialog or sheet closes that was not opened by a button of its own, but by a shortcut or by
 * an entry of a menu that is gone by then. The focus goes to the most recent element that is still visible.
 */
export function useFocusReturn() {
  const before = useRef<HTMLElement[]>([]);
  return {
    onOpenAutoFocus(): void {
      before.current = [...recent];
    },
    onCloseAutoFocus(event: Event): void {
      // An action in the closed dialog may already have focused something, such as a text field.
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
