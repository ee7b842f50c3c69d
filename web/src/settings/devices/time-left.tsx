import { useEffect, useState } from 'react';

/** Counts down to a moment as "9:07". Only this text is drawn anew each second, not the panel around it. */
export function TimeLeft({ until }: { until: string }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return <span className="tabular-nums">{timeLeftText(Date.parse(until) - now)}</span>;
}

/** "9:07"; never below "0:00". */
export function timeLeftText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** Whether a moment has passed; false while there is none. Draws the view again when it does. */
export function useHasPassed(time: string | undefined): boolean {
  const [passed, setPassed] = useState<string>();
  useEffect(() => {
    if (time === undefined) return;
    const timer = setTimeout(() => setPassed(time), Math.max(0, Date.parse(time) - Date.now()));
    return () => clearTimeout(timer);
  }, [time]);
  return time !== undefined && passed === time;
}
