// The daemon imports this file for the agent tool. Keep it free of imports, so that the writer is not loaded with it.

export const SLIDE_LAYOUTS = ['title', 'content', 'two_columns'] as const;

export type SlideLayout = (typeof SLIDE_LAYOUTS)[number];

/** Input over a limit is refused, never cut. Text lengths count UTF-16 code units after cleaning and trimming. */
export const PRESENTATION_LIMITS = {
  /** The JSON text, in UTF-8 bytes. */
  input: 1024 * 1024,
  slides: 100,
  title: 200,
  subtitle: 300,
  /** The length of one point. */
  bullet: 500,
  /** The number of points in one column. */
  bullets: 20,
  notes: 5000,
} as const;
