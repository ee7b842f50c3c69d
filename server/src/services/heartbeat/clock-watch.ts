import { nowText } from '#base/time/berlin-time.ts';

/** Smaller jumps are ordinary corrections by a time service and are not logged. */
const JUMP_MS = 60_000;

/**
 * Returns a function that logs a warning if the system clock has jumped since its last call. The log entry explains
 * commitments that fall due at once and codes that have expired early.
 */
export function clockWatch(): () => void {
  const offset = () => Date.now() - performance.now();
  let known = offset();
  return () => {
    const jump = offset() - known;
    known += jump;
    if (Math.abs(jump) < JUMP_MS) return;
    const what = jump > 0 ? 'vorgesprungen (gestellt oder Ruhezustand)' : 'zurückgesprungen';
    console.warn(`[norvd] Die Uhr ist ${what}: von ${nowText(Date.now() - jump)} auf ${nowText()}`);
  };
}
