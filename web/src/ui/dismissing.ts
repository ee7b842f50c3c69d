/** A click on a toast is no click outside: the dialog that it tells about stays open. */
export function ignoreToasts(event: CustomEvent<{ originalEvent: Event }>): void {
  const { target } = event.detail.originalEvent;
  if (target instanceof Element && target.closest('[data-sonner-toaster]')) event.preventDefault();
}

/** Escape in a search that has a text empties that text; the next one is for the layer around it. */
export function ignoreSearch(event: KeyboardEvent): void {
  const { target } = event;
  if (target instanceof HTMLInputElement && target.dataset.search !== undefined && target.value) {
    event.preventDefault();
  }
}
