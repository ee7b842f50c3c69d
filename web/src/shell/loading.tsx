/*
 * Shows nothing at first, then a spinner after 300 ms and, after 5 seconds, a line that asks
 * whether the daemon is running.
 */
import { useEffect, useState } from 'react';
import { Spinner } from '../ui/display/spinner.tsx';

const SHOW_AFTER_MS = 300;
const EXPLAIN_AFTER_MS = 5000;

/** A loading indicator, which appears after a short delay because most views load faster. */
export function Loading() {
  const shown = useAfter(SHOW_AFTER_MS);
  const late = useAfter(EXPLAIN_AFTER_MS);
  return (
    <div className="grid min-h-0 flex-1 place-content-center justify-items-center gap-3 p-6 text-center">
      {shown && <Spinner label="Lädt …" className="text-text-3 [&>svg]:size-5" />}
      {late && <p className="text-ui text-text-3">norvd antwortet noch nicht. Läuft der Daemon?</p>}
    </div>
  );
}

function useAfter(delay: number): boolean {
  const [passed, setPassed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setPassed(true), delay);
    // A view that loads within 300 ms unmounts the indicator while both timers are pending, so
    // they are cancelled here.
    return () => clearTimeout(timer);
  }, [delay]);
  return passed;
}
