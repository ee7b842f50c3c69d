interface GuardedFrame {
  /** How often the frame has taken the focus. */
  thefts: number;
  remove: () => void;
}

const guarded = new Map<HTMLIFrameElement, GuardedFrame>();

/** The element that had the focus last, apart from frames. */
let lastFocused: HTMLElement | null = null;

/**
 * Watches a frame that must never have the focus, and returns a function that ends it. A page in a frame can take the
 * focus by itself, also inside an `inert` element, and would then get the rest of what the person is typing. The focus
 * returns at once. `remove` is called for a frame that takes it a second time and has to take it out of the page:
 * `window.focus()` also works in hidden frames.
 */
export function guardFocus(frame: HTMLIFrameElement, remove: () => void): () => void {
  if (guarded.size === 0) {
    lastFocused = document.activeElement instanceof HTMLElement ? document.activeElement : null;
    document.addEventListener('focusin', rememberFocused);
    document.addEventListener('focusout', forgetLeft);
    window.addEventListener('blur', returnFocus);
  }
  guarded.set(frame, { thefts: 0, remove });
  return () => {
    guarded.delete(frame);
    if (guarded.size > 0) return;
    document.removeEventListener('focusin', rememberFocused);
    document.removeEventListener('focusout', forgetLeft);
    window.removeEventListener('blur', returnFocus);
  };
}

function rememberFocused({ target }: FocusEvent): void {
  lastFocused = target instanceof HTMLElement ? target : null;
}

/** The person may leave an element without going to another one. A frame takes the focus within the same task. */
function forgetLeft({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget) return;
  setTimeout(() => {
    if (lastFocused === target && document.activeElement === document.body) lastFocused = null;
  });
}

function returnFocus(): void {
  const first = focusedThumbnail();
  if (!first) return;
  countTheft(first);
  const owner = lastFocused;
  // Within the event the browser would still send the keys to the frame.
  setTimeout(() => {
    const frame = focusedThumbnail();
    if (!frame && document.activeElement !== document.body) return;
    // Another thumbnail may have taken the focus from the first one, for which the window gets no event.
    if (frame && frame !== first) countTheft(frame);
    frame?.blur();
    owner?.focus({ preventScroll: true });
  });
}

function focusedThumbnail(): HTMLIFrameElement | null {
  const focused = document.activeElement;
  return focused instanceof HTMLIFrameElement && guarded.has(focused) ? focused : null;
}

function countTheft(frame: HTMLIFrameElement): void {
  const guard = guarded.get(frame);
  if (!guard) return;
  guard.thefts += 1;
  if (guard.thefts > 1) guard.remove();
}
