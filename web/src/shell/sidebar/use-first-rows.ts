import { useEffect, useState } from 'react';

/** Fills the tallest sidebar, together with what stands above. */
const STEP = 30;

/**
 * The beginning of a long list, and with each frame more of it: hundreds of rows below the edge hold up neither the first
 * chat nor a phone's sheet as it opens.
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
