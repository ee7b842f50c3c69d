import { durationText } from '@norv/shared/format';
import { useEffect, useState } from 'react';

/** A countdown such as "9:07". A component of its own, so that only this text renders every second. */
export function TimeLeft({ until }: { until: string }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return <span className="tabular-nums">{durationText(Date.parse(until) - now)}</span>;
}

/** Whether a time has passed. Renders the component again at that time. False for undefined. */
export function useHasPassed(time: string | undefined): boolean {
  const [passed, setPassed] = useState<string>();
  useEffect(() => {
    if (time === undefined) return;
    const timer = setTimeout(() => setPassed(time), Math.max(0, Date.parse(time) - Date.now()));
    return () => clearTimeout(timer);
  }, [time]);
  return time !== undefined && passed === time;
}
