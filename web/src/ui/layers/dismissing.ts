import { type FormEvent, useState } from 'react';

/** Keeps a dialog open when the person clicks a toast, which would otherwise count as a click outside. */
function ignoreToasts(event: OutsideEvent): void {
  const { target } = event.detail.originalEvent;
  if (target instanceof Element && target.closest('[data-sonner-toaster]')) event.preventDefault();
}

/** Keeps the dialog open when Escape is pressed in a search field with text. The field then only clears its text. */
export function ignoreSearch(event: KeyboardEvent): void {
  const { target } = event;
  if (target instanceof HTMLInputElement && target.dataset.search !== undefined && target.value) {
    event.preventDefault();
  }
}

type OutsideEvent = CustomEvent<{ originalEvent: Event }>;

interface Dismissing {
  onInput: (event: FormEvent) => void;
  onInteractOutside: (event: OutsideEvent) => void;
  onEscapeKeyDown: (event: KeyboardEvent) => void;
}

/**
 * The handlers that decide whether a click outside or Escape closes a window. They don't while a multi-line field in which
 * somebody has typed holds text, so that no text is lost by accident. The window's own buttons always close it.
 */
export function useDismissing(locked = false): Dismissing {
  const [typed] = useState(() => new Set<HTMLTextAreaElement>());
  const mustStay = () => locked || [...typed].some((area) => area.isConnected && area.value.trim() !== '');
  return {
    onInput({ target }) {
      if (target instanceof HTMLTextAreaElement) typed.add(target);
    },
    onInteractOutside(event) {
      if (mustStay()) event.preventDefault();
      else ignoreToasts(event);
    },
    onEscapeKeyDown(event) {
      if (mustStay()) event.preventDefault();
      else ignoreSearch(event);
    },
  };
}
