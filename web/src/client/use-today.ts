import { useEffect, useState } from 'react';
import { startOfDay } from './format.ts';

/** Midnight of the current day, for headings such as "Heute". Updates at midnight. */
export function useToday(): number {
  const [today, setToday] = useState(() => startOfDay(Date.now()).getTime());
  useEffect(() => {
    const midnight = startOfDay(today, -1).getTime();
    const timer = setTimeout(() => setToday(startOfDay(Date.now()).getTime()), midnight - Date.now() + 50);
    return () => clearTimeout(timer);
  }, [today]);
  return today;
}
