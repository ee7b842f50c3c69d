/** Keeps a dialog open when the person clicks a toast, which would otherwise count as a click outside. */
export function ignoreToasts(event: CustomEvent<{ originalEvent: Event }>): void {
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
