/** The passes and the results of a visual review. */

/** The limit for one review, including the wait for its turn and the start of the browser. */
export const REVIEW_TIMEOUT_MS = 15_000;
/** The browser is closed after this time without a review. */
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

/** All texts with one pair of colours. */
export interface ContrastIssue {
  /** As painted, as "#rrggbb". */
  fg: string;
  bg: string;
  /** Cut down to one decimal. */
  ratio: number;
  /** 4.5, or 3 for large text. */
  need: number;
  count: number;
  /** The element of the first text. */
  where: string;
  /** The beginning of the first text. */
  text: string;
}

/** An element that reaches beyond the right edge. All numbers are whole CSS pixels. */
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
  /** The worst first, at most three. */
  contrast: ContrastIssue[];
  /** How many texts have too little contrast, also those that `contrast` leaves out. */
  lowContrast: number;
  /** Addresses that the page may not reach. */
  blocked: string[];
  /** Addresses of files that were too large. */
  tooLarge: string[];
  /** The first screen as PNG. */
  screen: Uint8Array;
}

export interface PageReview {
  /** In the order of `REVIEW_PASSES`. */
  passes: ReviewPassResult[];
  /** Two of the first screens side by side, as JPEG. */
  image: Uint8Array;
}

export interface PageReviewer {
  /** Renders the page as people see it. Rejects with a German reason if that is not possible. */
  review(html: string): Promise<PageReview>;
  close?(): unknown;
}
