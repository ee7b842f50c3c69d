/** The sentences about a mirror that people read in a task's chat. */

import type { SyncResult } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { shortTimeText } from '#base/time/berlin-time.ts';

const PATHS_MAX = 5;

export function tooManyDeletes(count: number): string {
  const files = count === 1 ? '1 Datei würde' : `${count} Dateien würden`;
  return `${files} gelöscht — zur Sicherheit angehalten. Prüf den Ordner und bestätige mit „Löschen bestätigen und abgleichen“.`;
}

export function firstSyncFailed(device: string, error: string): string {
  const reason = /[.!?…]$/.test(error) ? error : `${error}.`;
  return `Der Ordner auf ${device} ließ sich nicht spiegeln: ${reason} Auf der Projektseite „Jetzt abgleichen“.`;
}

export function cloneNotRestored(error: string): string {
  return `Der Stand auf dem Branch des Auftrags ließ sich nicht zurückholen: ${/[.!?…]$/.test(error) ? error : `${error}.`}`;
}

export function outdatedDevice(device: string): string {
  return `Norvd auf ${device} ist zu alt für den Spiegel — App am Mac aktualisieren.`;
}

export function commitsFetched(device: string, count: number): string | null {
  if (count === 0) return null;
  return `${device}: ${counted(count, 'neuer Commit', 'neue Commits')} von origin geholt`;
}

export function worksOnBranch(device: string, branch: string, base: string): string {
  return `${device} ist offline und origin war weiter — gearbeitet wird auf Branch ${branch} vom aktuellen origin/${base}.`;
}

export function worksOnLastState(device: string, syncedAt: string, gitError: string | null): string {
  const time = shortTimeText(new Date(syncedAt));
  const reason = gitError === null ? '' : ` (über Git ging es nicht: ${gitError})`;
  return `${device} ist offline — gearbeitet wird auf dem Stand vom ${time}${reason}`;
}

/** Returns a sentence that says where a run's changes are now. Null when there were none. */
export function writtenBack(device: string, result: SyncResult, pending: number): string | null {
  const { offline, error, pushed, conflicts } = result;
  if (offline) {
    if (pending === 0) return null;
    const files = pending === 1 ? '1 Datei wartet und geht' : `${pending} Dateien warten und gehen`;
    return `${device} ist offline — ${files} beim nächsten Verbinden zurück.`;
  }
  if (error !== null) {
    return `Zurückschreiben nach ${device} fehlgeschlagen: ${error} — die Änderungen bleiben im Spiegel und gehen beim nächsten Abgleich raus.`;
  }
  const parts: string[] = [];
  if (pushed > 0) parts.push(`${counted(pushed, 'Datei', 'Dateien')} in ${device} zurückgeschrieben`);
  if (conflicts.length > 0) {
    const paths = conflicts.slice(0, PATHS_MAX).join(', ') + (conflicts.length > PATHS_MAX ? ' …' : '');
    const count = counted(conflicts.length, 'Konflikt', 'Konflikte');
    parts.push(
      `${count} (deine Fassung bleibt, die des Agenten liegt als ….conflict-norv daneben): ${paths}`,
    );
  }
  return parts.length > 0 ? `${parts.join(' · ')}.` : null;
}
