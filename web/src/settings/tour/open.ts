import { sharedValue, useSharedValue } from '../../ui/shared-value.ts';

// Part of the page's first script: the tour itself is loaded when it opens.

/** Has the value "1" in a browser that has shown the tour. */
export const TOUR_SEEN_KEY = 'norv.intro.seen';

const open = sharedValue(false);

export function openIntroTour(): void {
  open.set(true);
}

export function closeIntroTour(): void {
  open.set(false);
}

export function useIntroTourOpen(): boolean {
  return useSharedValue(open);
}

/** Opens the tour in a browser that has not shown it. Storage that can't be read counts as seen. */
export function openTourForNewcomer(): void {
  try {
    if (localStorage.getItem(TOUR_SEEN_KEY) !== '1') openIntroTour();
  } catch {
    // The tour would otherwise open at every visit.
  }
}
