let skipsNext = false;

/** Call before opening something from a menu's entry that takes the focus into one of its own fields. */
export function skipNextRefocus(): void {
  skipsNext = true;
}

/** For `onCloseAutoFocus` of menus with artifact actions. Normally a closed menu gives the focus back to its button. */
export function skipMenuRefocus(event: Event): void {
  if (!skipsNext) return;
  skipsNext = false;
  event.preventDefault();
}
