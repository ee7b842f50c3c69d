/** The passes and the results of a visual review. */

/** The time limit for one review, including the wait for a slot and the start of the browser. */
export const REVIEW_TIMEOUT_MS = 15_000;
/** The browser is closed when there has been no review for this time. */
export const REVIEW_IDLE_MS = 300_000;

export interface ReviewPassSpec {
  /** The viewport, in CSS pixels. */
  width: number;
  height: number;
  /** The colour scheme that the page is told to prefer. */
  scheme: 'light' | 'dark';
  /** Names the pass in the findings. */
  label: string;
  slug: string;
}

export const REVIEW_PASSES: readonly ReviewPassSpec[] = [
  { width: 1280, height: 800, scheme: 'light', label: '1280 hell', slug: '1280-light' },
  { width: 1280, height: 800, scheme: 'dark', label: '1280 dunkel', slug: '1280-dark' },
  { width: 390, height: 844, scheme: 'light', label: '390 hell', slug: '390-light' },
  { width: 390, height: 844, scheme: 'dark', label: '390 dunkel', slug: '390-dark' },
];

export const SCHEME_WORDS: Record<ReviewPassSpec['scheme'], string> = { light: 'hell', dark: 'dunkel' };

/** All texts with the same combination of text colour and background. */
export interface ContrastIssue {
  /** The text colour as displayed, in the form "#rrggbb". */
  fg: string;
  bg: string;
  /** The contrast ratio, rounded down to one decimal. */
  ratio: number;
  /** The required ratio: 4.5, or 3 for large text. */
  need: number;
  count: number;
  /** The element of the first text. */
  where: string;
  /** The beginning of the first text. */
  text: string;
}

/** An element that extends beyond the right edge of the page. All numbers are whole CSS pixels. */
export interface OverflowCulprit {
  name: string;
  width: number;
  over: number;
}

export interface ReviewPassResult {
  pass: ReviewPassSpec;
  consoleErrors: string[];
  /** Null if the page fits. */
  overflow: { scrollWidth: number; culprits: OverflowCulprit[] } | null;
  /** The worst three, the worst first. */
  contrast: ContrastIssue[];
  /** The number of texts with too little contrast, including those that `contrast` leaves out. */
  lowContrast: number;
  /** The addresses that the page is not allowed to load. */
  blocked: string[];
  /** The addresses of files that were too large. */
  tooLarge: string[];
  /** The visible part of the page without scrolling, as PNG. */
  screen: Uint8Array;
}

export interface PageReview {
  /** The results in the order of `REVIEW_PASSES`. */
  passes: ReviewPassResult[];
  /** Two of the pictures side by side, as JPEG. */
  image: Uint8Array;
}

export interface PageReviewer {
  /** Renders the page as people see it. Rejects with a German reason if that is not possible. */
  review(html: string): Promise<PageReview>;
  close?(): unknown;
}
