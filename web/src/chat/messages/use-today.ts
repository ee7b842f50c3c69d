import { useEffect, useState } from 'react';
import { startOfDay } from '../../client/format.ts';

/** Draws the view again at midnight, when "Heute" becomes "Gestern". */
export function useToday(): void {
  const [today, setToday] = useState(() => startOfDay(Date.now()).getTime());
  useEffect(() => {
    const midnight = startOfDay(today, -1).getTime();
    const timer = setTimeout(() => setToday(startOfDay(Date.now()).getTime()), midnight - Date.now() + 50);
    return () => clearTimeout(timer);
  }, [today]);
}
