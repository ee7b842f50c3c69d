import { useSlow } from '../../client/use-slow.ts';

/**
 * Says that a change hasn't reached the daemon yet. A control may show its new value at once, and people on a dead line
 * would close the page before the change is sent.
 */
export function SavingNote({ isSaving }: { isSaving: boolean }) {
  const isSlow = useSlow(isSaving);
  if (!isSlow) return null;
  return (
    <p role="status" className="text-label text-pretty text-waiting">
      Noch nicht gespeichert. Lass die Seite offen, bis norvd antwortet.
    </p>
  );
}
