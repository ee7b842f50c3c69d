import { useEffect, useRef } from 'react';

/**
 * Marks the end of a list of which only the first part is rendered, and calls `onNear` when the end is less than a
 * screen away. The element covers the last screen height of its parent, which must be positioned (`relative`).
 */
export function EndMark({ onNear }: { onNear: () => void }) {
  const mark = useRef<HTMLDivElement>(null);
  // Observe again after each render: an observer reports only changes, and the added rows may not fill the screen.
  useEffect(() => {
    if (!mark.current) return;
    const observer = new IntersectionObserver((changes) => changes.at(-1)?.isIntersecting && onNear());
    observer.observe(mark.current);
    return () => observer.disconnect();
  });
  return <div ref={mark} aria-hidden className="pointer-events-none absolute inset-x-0 bottom-0 h-dvh" />;
}
