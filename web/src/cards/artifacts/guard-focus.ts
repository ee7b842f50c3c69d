const guarded = new Set<HTMLIFrameElement>();

/** The element that has lost the focus in the current task, if any. */
let justLeft: HTMLElement | null = null;

/**
 * A `ref` for frames that must never have the focus. A page in a frame can take the focus by itself when it loads, also
 * inside an `inert` element, and would then get the rest of what the person is typing. The focus returns at once.
 */
export function guardFocus(frame: HTMLIFrameElement | null): (() => void) | undefined {
  if (!frame) return undefined;
  if (guarded.size === 0) {
    document.addEventListener('focusout', rememberLeft, true);
    window.addEventListener('blur', returnFocus);
  }
  guarded.add(frame);
  return () => {
    guarded.delete(frame);
    if (guarded.size > 0) return;
    document.removeEventListener('focusout', rememberLeft, true);
    window.removeEventListener('blur', returnFocus);
  };
}

function rememberLeft({ target }: FocusEvent): void {
  justLeft = target instanceof HTMLElement ? target : null;
  setTimeout(() => {
    justLeft = null;
  });
}

function returnFocus(): void {
  const frame = document.activeElement;
  if (!(frame instanceof HTMLIFrameElement) || !guarded.has(frame)) return;
  const before = justLeft;
  frame.blur();
  window.focus();
  before?.focus({ preventScroll: true });
}
