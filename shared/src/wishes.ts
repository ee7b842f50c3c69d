/** The field `wish` in the body of a request that a page repeats until it is answered. */
export interface WishMark {
  /** The same for all attempts. */
  id: string;
  /** Until when this attempt is valid, in epoch milliseconds of the daemon's clock. */
  until: number;
  /** How many milliseconds ago the person wanted this. */
  age: number;
}

/** The status with which the daemon refuses an attempt that came too late. The answer contains its time as `now`. */
export const LATE_ATTEMPT = 412;

/**
 * The statuses with which a proxy or the desktop app says that it got no answer from the daemon. The page then tries
 * again, so the daemon itself never answers a wish with one of them.
 */
export const NO_ANSWER_STATUS: readonly (number | undefined)[] = [502, 503, 504];

/** After this time without a connection, what a person wanted is no longer sent: they may have done it another way. */
export const WISH_MAX_AGE_MS = 2 * 3_600_000;

/** How long the browser and the daemon keep texts, files and recordings that their person has not sent. */
export const UNSENT_MAX_AGE_MS = 30 * 24 * 3_600_000;
