/*
 * Forces a fact's text and importance into fixed limits instead of rejecting them.
 */
import { cut, singleLine } from '@norv/shared/text';

const TEXT_MAX = 500;

const IMPORTANCE = { min: 1, usual: 3, max: 5 };

export function cleanFactText(text: string): string {
  return cut(singleLine(text), TEXT_MAX).trimEnd();
}

/** Rounds an importance to a whole number from 1 to 5. */
export function cleanImportance(value: number | undefined): number {
  const rounded = Math.round(value ?? IMPORTANCE.usual);
  // Without this check, NaN would pass through both `Math.max` and `Math.min`.
  if (Number.isNaN(rounded)) return IMPORTANCE.usual;
  return Math.min(IMPORTANCE.max, Math.max(IMPORTANCE.min, rounded));
}
