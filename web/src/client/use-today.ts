import { useEffect, useState } from 'react';
import { startOfDay } from './format.ts';

/**
 * Midnight of the current day, for headings such as "Heute". Updates within a minute after midnight. One timer until
 * midnight would come hours late, because timers stand still while a computer sleeps.
 */
export function useToday(): number {
  const [today, setToday] = useState(currentDay);
  useEffect(() => {
    const timer = setInterval(() => setToday(currentDay()), 60_000);
    return () => clearInterval(timer);
  }, []);
  return today;
}

function currentDay(): number {
  return startOfDay(Date.now()).getTime();
}
