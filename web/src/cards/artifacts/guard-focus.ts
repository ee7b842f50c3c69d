/** How often each frame has taken the focus. */
const thefts = new Map<HTMLIFrameElement, number>();

/** The element that had the focus last, apart from frames. */
let lastFocused: HTMLElement | null = null;

/**
 * A `ref` for frames that must never have the focus. A page in a frame can take the focus by itself, also inside an
 * `inert` element, and would then get the rest of what the person is typing. The focus returns at once, and a frame that
 * takes it a second time is hidden, because hidden frames cannot have it.
 */
export function guardFocus(frame: HTMLIFrameElement | null): (() => void) | undefined {
  if (!frame) return undefined;
  if (thefts.size === 0) {
    lastFocused = document.activeElement instanceof HTMLElement ? document.activeElement : null;
    document.addEventListener('focusin', rememberFocused);
    document.addEventListener('focusout', forgetLeft);
    window.addEventListener('blur', returnFocus);
  }
  thefts.set(frame, 0);
  return () => {
    thefts.delete(frame);
    if (thefts.size > 0) return;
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
  const frame = document.activeElement;
  if (!(frame instanceof HTMLIFrameElement)) return;
  const count = thefts.get(frame);
  if (count === undefined) return;
  thefts.set(frame, count + 1);
  if (count > 0) frame.style.display = 'none';
  const owner = lastFocused;
  // Within the event the browser would still send the keys to the frame.
  setTimeout(() => {
    if (document.activeElement !== frame && document.activeElement !== document.body) return;
    frame.blur();
    owner?.focus({ preventScroll: true });
  });
}
