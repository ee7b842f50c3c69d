import { useRef } from 'react';

/** The elements that were last focused or clicked, newest last. */
const recent: HTMLElement[] = [];
const KEPT = 8;
/** An element that would have taken the focus when it appeared, but the command search was open. */
let appearedBehind: HTMLElement | null = null;

if (typeof document !== 'undefined') {
  document.addEventListener('focusin', ({ target }) => remember(target), true);
  // Not every browser focuses a button that is clicked.
  document.addEventListener('pointerdown', ({ target }) => remember(target), true);
}

function remember(target: EventTarget | null): void {
  const element =
    target instanceof Element ? target.closest<HTMLElement>('a, button, input, textarea, [tabindex]') : null;
  if (!element) return;
  if (!element.closest('.ui-command')) appearedBehind = null;
  if (element === recent.at(-1)) return;
  recent.push(element);
  if (recent.length > KEPT) recent.shift();
}

/** Gives the element the focus as soon as the command search closes. */
export function focusAfterDialog(element: HTMLElement): void {
  appearedBehind = element;
}

/**
 * Returns the focus when a dialog or sheet closes that was not opened by a button of its own, but by a shortcut or by
 * an entry of a menu that is gone by then. The focus goes to the most recent element that is still visible, or to one
 * that appeared behind the dialog.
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
      const places = appearedBehind ? [...before.current, appearedBehind] : before.current;
      const place = places.findLast((element) => element.isConnected && element.checkVisibility());
      if (!place) return;
      event.preventDefault();
      place.focus({ preventScroll: true });
    },
  };
}
