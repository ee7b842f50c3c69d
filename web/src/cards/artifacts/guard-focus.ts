interface GuardedFrame {
  /** How often the frame has taken the focus. */
  focusCount: number;
  remove: () => void;
}

const guarded = new Map<HTMLIFrameElement, GuardedFrame>();

/** The last focused element outside of frames. */
let lastFocused: HTMLElement | null = null;

/**
 * Prevents a frame from taking the keyboard focus, and returns a function that ends the protection. A page in a frame
 * can focus itself, even inside an `inert` element, and would then receive what the person is typing. The focus is
 * returned immediately. When a frame takes it a second time, `remove` is called and must remove the frame from the
 * page, because `window.focus()` also works in hidden frames.
 */
export function guardFocus(frame: HTMLIFrameElement, remove: () => void): () => void {
  if (guarded.size === 0) {
    lastFocused = document.activeElement instanceof HTMLElement ? document.activeElement : null;
    document.addEventListener('focusin', rememberFocused);
    document.addEventListener('focusout', forgetLeft);
    window.addEventListener('blur', returnFocus);
  }
  guarded.set(frame, { focusCount: 0, remove });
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

/**
 * Forgets the element when the person leaves it without focusing another one. A frame that steals the focus does so
 * within the same task, so this is checked in the next one.
 */
function forgetLeft({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget) return;
  setTimeout(() => {
    if (lastFocused === target && document.activeElement === document.body) lastFocused = null;
  });
}

function returnFocus(): void {
  const first = focusedThumbnail();
  if (!first) return;
  countFocus(first);
  const owner = lastFocused;
  // In the next task: during the event the browser would still send keys to the frame.
  setTimeout(() => {
    const frame = focusedThumbnail();
    if (!frame && document.activeElement !== document.body) return;
    // Another thumbnail may have taken the focus from the first one, which fires no event in this window.
    if (frame && frame !== first) countFocus(frame);
    frame?.blur();
    owner?.focus({ preventScroll: true });
  });
}

function focusedThumbnail(): HTMLIFrameElement | null {
  const focused = document.activeElement;
  return focused instanceof HTMLIFrameElement && guarded.has(focused) ? focused : null;
}

function countFocus(frame: HTMLIFrameElement): void {
  const guard = guarded.get(frame);
  if (!guard) return;
  guard.focusCount += 1;
  if (guard.focusCount > 1) guard.remove();
}
