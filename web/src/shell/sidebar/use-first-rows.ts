import { useEffect, useState } from 'react';

/** Number of rows per step. Together with the entries above, one step fills the tallest sidebar. */
const STEP = 30;

/**
 * Returns the beginning of a long list, and more of it with each frame. Rendering hundreds of hidden rows at once
 * would delay the first chat and the opening of the sidebar on phones.
 */
export function useFirstRows<T>(list: readonly T[]): readonly T[] {
  const [count, setCount] = useState(STEP);
  const complete = count >= list.length;
  useEffect(() => {
    if (complete) return;
    const frame = requestAnimationFrame(() => setCount(count + STEP));
    return () => cancelAnimationFrame(frame);
  }, [count, complete]);
  return complete ? list : list.slice(0, count);
}
