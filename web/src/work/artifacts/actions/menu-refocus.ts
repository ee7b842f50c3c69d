let refocusSkipFlag = false;

/**
 * Call this before a menu entry opens something that focuses one of its own fields. The menu then doesn't return the
 * focus to its button when it closes.
 */
export function skipNextRefocus(): void {
  refocusSkipFlag = true;
}

/**
 * Pass this as `onCloseAutoFocus` to menus with artifact actions. It prevents returning the focus after a call of
 * `skipNextRefocus`.
 */
export function skipMenuRefocus(event: Event): void {
  if (!refocusSkipFlag) return;
  refocusSkipFlag = false;
  event.preventDefault();
}
