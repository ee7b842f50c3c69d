import { useSyncExternalStore } from 'react';

/** The window widths in pixels at which layouts change. A window narrower than `tablet` counts as narrow. */
const WIDTHS = { phone: 640, tablet: 768, large: 1024, wide: 1280 } as const;

export type Width = keyof typeof WIDTHS;

/** Whether the window currently has at least this width, for use in event handlers. */
export function isAtLeast(width: Width): boolean {
  return query(width).matches;
}

/** Like `isAtLeast`, for components, which re-render when the result changes. */
export function useAtLeast(width: Width): boolean {
  return useSyncExternalStore(
    WATCH[width],
    () => isAtLeast(width),
    () => true,
  );
}

/** Whether the layout for phones and narrow windows applies: one column, and the navigation at the bottom. */
export function useIsNarrow(): boolean {
  return !useAtLeast('tablet');
}

/**
 * Whether the device has a touch screen. There, a field that takes the focus opens a keyboard over half of the screen.
 */
export function isTouchScreen(): boolean {
  return window.matchMedia('(pointer: coarse)').matches;
}

const queries = new Map<Width, MediaQueryList>();

function query(width: Width): MediaQueryList {
  const known = queries.get(width);
  if (known) return known;
  // The width is in rem like the style sheet's breakpoints, so that both agree when the browser's text is enlarged.
  const made = window.matchMedia(`(min-width: ${WIDTHS[width] / 16}rem)`);
  queries.set(width, made);
  return made;
}

// Each width has one constant subscribe function, because React subscribes again whenever the function changes.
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
