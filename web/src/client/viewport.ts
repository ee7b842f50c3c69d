import { useSyncExternalStore } from 'react';

/** The window widths from which screens change, in pixels. A window below `tablet` counts as narrow. */
export const WIDTHS = { phone: 640, tablet: 768, large: 1024, wide: 1280 } as const;

export type Width = keyof typeof WIDTHS;

/** Whether the window is at least that wide now; for the moment of a click. */
export function isAtLeast(width: Width): boolean {
  return query(width).matches;
}

/** The same for a view, which is drawn again when it changes. */
export function useAtLeast(width: Width): boolean {
  return useSyncExternalStore(
    WATCH[width],
    () => isAtLeast(width),
    () => true,
  );
}

/** Phones and narrow windows: one thing at a time, and the navigation at the bottom. */
export function useIsNarrow(): boolean {
  return !useAtLeast('tablet');
}

/** Worked with fingers: a field that takes the focus brings up a keyboard over half of the screen. */
export function isTouchScreen(): boolean {
  return window.matchMedia('(pointer: coarse)').matches;
}

const queries = new Map<Width, MediaQueryList>();

function query(width: Width): MediaQueryList {
  const known = queries.get(width);
  if (known) return known;
  // In rem like the style sheet's breakpoints, so that both agree when the browser's text is enlarged.
  const made = window.matchMedia(`(min-width: ${WIDTHS[width] / 16}rem)`);
  queries.set(width, made);
  return made;
}

// One function per width, always the same: React subscribes anew whenever it gets another one.
const WATCH = {
  phone: watch('phone'),
  tablet: watch('tablet'),
  large: watch('large'),
  wide: watch('wide'),
};

function watch(width: Width) {
  return (notify: () => void) => {
    query(width).addEventListener('change', notify);
    return () => query(width).removeEventListener('change', notify);
  };
}
