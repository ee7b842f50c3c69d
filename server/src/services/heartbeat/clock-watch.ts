import { nowText } from '#base/time/berlin-time.ts';

/** Less is what a time service corrects. */
const JUMP_MS = 60_000;

/**
 * Returns a look at the clock, which tells the log when it has jumped since the last one: that explains promises which
 * fall due at once, and codes which have expired.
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
