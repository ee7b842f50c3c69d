import { type ReactNode, useEffect, useRef } from 'react';

/**
 * Wraps a card and keeps the keyboard focus in it. When the focused button disappears because the card was decided or
 * folded, the focus moves to the button that folds or unfolds the card, or else to the card itself.
 */
export function KeepFocus({ children }: { children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  const focused = useRef<Element>(null);

  useEffect(() => {
    const observer = new MutationObserver(() => {
      const lost = focused.current;
      if (!lost || lost.isConnected) return;
      focused.current = null;
      if (document.activeElement !== document.body) return;
      const folds = lost.matches('[data-card-fold]') && place.current?.querySelector('[data-card-fold]');
      const next = folds || place.current?.querySelector('[data-card]');
      if (next instanceof HTMLElement) next.focus({ preventScroll: true });
    });
    if (place.current) observer.observe(place.current, { childList: true, subtree: true });
    return () => observer.disconnect();
  }, []);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches. React stays silent about the blur of an element that it removes itself, so that one is still remembered.
    <div
      ref={place}
      className="contents"
      onFocus={(event) => {
        focused.current = event.target;
      }}
      onBlur={() => {
        focused.current = null;
      }}
    >
      {children}
    </div>
  );
}
