import { timingSafeEqual } from 'node:crypto';

/** Compares two texts in a time that doesn't depend on where they differ. Use it for secrets. */
export function safeEqual(a: string, b: string): boolean {
  const [left, right] = [Buffer.from(a), Buffer.from(b)];
  return left.length === right.length && timingSafeEqual(left, right);
}
