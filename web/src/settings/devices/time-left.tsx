import { useEffect, useState } from 'react';

/** A countdown such as "9:07". A component of its own, so that only this text renders every second. */
export function TimeLeft({ until }: { until: string }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return <span className="tabular-nums">{timeLeftText(Date.parse(until) - now)}</span>;
}

/** Formats the remaining time, such as "9:07", and "0:00" at the end. */
export function timeLeftText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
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
