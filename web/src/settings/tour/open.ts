import { sharedValue, useSharedValue } from '../../client/shared-value.ts';

// This file is part of the page's first script. The tour itself is loaded when it opens.

/** Storage key, with the value "1" in a browser that has shown the tour. */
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

/** Opens the tour in a browser that has not shown it yet. Not when the storage is unavailable. */
export function openTourForNewcomer(): void {
  try {
    if (localStorage.getItem(TOUR_SEEN_KEY) !== '1') openIntroTour();
  } catch {
    // Without storage the tour would open at every visit.
  }
}
