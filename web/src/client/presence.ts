/**
 * Whether somebody looks at the page. All devices of a person share what was seen, so a page that was left open must
 * not mark anything: its person would find nothing new on the phone.
 */

const AWAY_MS = 60_000;
/** The signs that somebody is there. */
const SIGNS = ['focus', 'visibilitychange', 'pointermove', 'pointerdown', 'wheel', 'keydown'];

type Report = (looking: boolean) => void;

const reports = new Set<Report>();
/**
 * When somebody was last there, on the clock of `performance.now()`. A reload is no sign of a person, because an update
 * also reloads the page.
 */
let lastSign = wasReloaded() ? Number.NEGATIVE_INFINITY : performance.now();

/**
 * Reports whether the person is looking at the page, at once and whenever that may have changed. Returns a function
 * that ends this.
 */
export function onLook(report: Report): () => void {
  reports.add(report);
  report(isLooking());
  return () => reports.delete(report);
}

function isLooking(): boolean {
  const isHere = performance.now() - lastSign < AWAY_MS;
  return isHere && document.visibilityState === 'visible' && document.hasFocus();
}

function noteSign({ type }: Event): void {
  if (document.visibilityState === 'hidden') return;
  const wasAway = performance.now() - lastSign >= AWAY_MS;
  lastSign = performance.now();
  if (wasAway || type === 'focus' || type === 'visibilitychange') {
    for (const report of reports) report(isLooking());
  }
}

function wasReloaded(): boolean {
  const [navigation] = performance.getEntriesByType('navigation');
  return navigation instanceof PerformanceNavigationTiming && navigation.type === 'reload';
}

if (typeof window !== 'undefined') {
  // Only the window's own focus counts, and not that of each field.
  for (const type of SIGNS) {
    window.addEventListener(type, noteSign, { capture: type !== 'focus', passive: true });
  }
}
