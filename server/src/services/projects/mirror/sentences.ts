/** The sentences about a mirror that people read in a task's chat. */

import { listed, type MirrorAnswer, staysText } from '@norv/shared/mirror-answer';
import type { SyncResult } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { shortTimeText } from '#base/time/berlin-time.ts';

/** Follows the message that a folder was not found. A renamed or moved one is recognised. */
export const IF_RENAMED =
  '. Wurde er umbenannt oder verschoben, wähl ihn beim Anlegen eines Projekts neu: Chats und Aufträge bleiben.';

const MAKE_ROOM = 'Schaffe Platz auf der Platte oder lösche ältere Fassungen in „ersetzte-dateien“.';

/** Says which files a sync would delete, and where. */
export function tooManyDeletes(
  device: string,
  { onDevice, inMirror }: { onDevice: readonly string[]; inMirror: readonly string[] },
): string {
  const [folder, copy] = [`im Ordner auf ${device}`, 'in der Kopie der Agenten'];
  const sentence = (paths: readonly string[], missing: string, place: string) => {
    const [are, would] = paths.length === 1 ? ['fehlt', 'würde'] : ['fehlen', 'würden'];
    const files = counted(paths.length, 'Datei', 'Dateien');
    return (
      paths.length > 0 && `${files} ${are} ${missing} und ${would} auch ${place} gelöscht: ${listed(paths)}.`
    );
  };
  const sentences = joined(sentence(onDevice, copy, folder), sentence(inMirror, folder, copy));
  return `${sentences} Zur Sicherheit angehalten: Auf der Projektseite bestätigst du das Löschen oder holst die Dateien zurück.`;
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

export function gitBroken(device: string): string {
  return `Git auf ${device} startet nicht oder kann das Repo nicht lesen. Ohne Git lässt sich nicht sagen, welche Dateien geheim bleiben sollen, deshalb wird nichts abgeglichen.`;
}

export function deviceGone(device: string): string {
  return `${device} ist nicht mehr gekoppelt, und der Ordner wurde nie gespiegelt. Wähl ihn auf einem gekoppelten Gerät neu.`;
}

/** Names the place of the files, because the folder's device may never come back. */
export function archivedWithChanges(count: number, mirror: string): string {
  const [files, lie, arrive] =
    count === 1 ? ['1 Datei ist', 'Sie liegt', 'kommt'] : [`${count} Dateien sind`, 'Sie liegen', 'kommen'];
  return `Das Projekt ist archiviert, und ${files} noch nicht in seinem Ordner angekommen. ${lie} auf dem Server in ${mirror} und ${arrive} an, wenn du den Ordner wieder als Projekt wählst.`;
}

/** Says that an agent has put aside what a chat was told would arrive. */
export function waitingPutAside(device: string, ref: string): string {
  return `Ein Agent hat Änderungen beiseitegelegt, die noch auf ${device} gewartet haben. Sie kommen dort nicht von selbst an, sondern liegen 30 Tage in der Kopie des Agenten: ${ref}. Er kann sie zurückholen.`;
}

/** Returns a text that says where a run's changes are now. Null when there were none. */
export function writtenBack(
  device: string,
  {
    offline,
    error,
    pushed,
    removed,
    unkept = [],
    movedAway = [],
    kept,
    setAside,
    switched,
    ...result
  }: SyncResult,
  { waiting, refused }: MirrorAnswer,
  staying: readonly string[],
): string | null {
  const aside =
    setAside.length > 0 &&
    `In Git beiseitegelegt und nicht zurückgeholt: ${listed(setAside)} (bleibt 30 Tage in der Kopie des Agenten, er kann es dort zurückholen).`;
  const stays = joined(aside, staying.length > 0 && `${staysText(staying)}.`);
  if (offline) return joined(waiting && `${device} ist offline — ${waiting}`, stays);
  const parts: string[] = [];
  const written = pushed - removed.length;
  if (written > 0) parts.push(`${counted(written, 'Datei', 'Dateien')} in ${device} zurückgeschrieben`);
  if (removed.length > 0) {
    parts.push(`${counted(removed.length, 'Datei', 'Dateien')} auf ${device} gelöscht: ${listed(removed)}`);
  }
  const moved = movedAway.filter((path) => !unkept.includes(path));
  if (moved.length > 0) {
    parts.push(
      `Vom Agenten verschoben oder gelöscht und zugleich auf ${device} geändert: ${listed(moved)}. Die Fassung dort bleibt. Hat er sie verschoben, fehlt am neuen Ort die Änderung`,
    );
  }
  const conflicts = result.conflicts.filter((path) => ![...unkept, ...moved].includes(path));
  if (conflicts.length > 0) {
    const count = counted(conflicts.length, 'Konflikt', 'Konflikte');
    const versions = result.isOtherFolder
      ? 'die Fassung im Ordner bleibt, aber nach einem eingespielten Backup ist die vom Server meist neuer: Sie liegt'
      : 'die Fassung im Ordner bleibt, eine geänderte des Agenten liegt';
    parts.push(
      `${count} (${versions} als ….conflict-norv daneben, zum Öffnen umbenennen, etwa in „Angebot 2.docx“): ${listed(conflicts)}`,
    );
  }
  if (unkept.length > 0) {
    parts.push(
      `Nicht ersetzt oder gelöscht, weil auf ${device} der Platz fehlt, um deine Fassungen vorher aufzuheben: ${listed(unkept)}. ${MAKE_ROOM} Danach lass es den Agenten wiederholen`,
    );
  }
  if (kept) parts.push(keptText(device, kept));
  if (parts.length > 0 && switched) {
    parts.push(
      `Achtung, anderer Branch: gearbeitet wurde auf ${switched.from}, und auf ${device} liegen die Änderungen jetzt auf ${switched.to}`,
    );
  }
  const done = parts.length > 0 && `${parts.join(' · ')}.`;
  if (error === null) return joined(done, waiting, refused && `${refused}.`, stays);
  const reason = `Zurückschreiben nach ${device} fehlgeschlagen: ${error.replace(/\.$/, '')}`;
  const rest = `die ${done ? 'übrigen ' : ''}Änderungen bleiben im Spiegel und gehen beim nächsten Abgleich raus.`;
  return joined(done, waiting && `${reason} — ${rest}`, stays);
}

/** Tells agents that the project has the person's versions of these files, and not those that an agent has written. */
export function conflictsForAgent(device: string, { conflicts, movedAway }: SyncResult): string {
  return `Nicht auf ${device} übernommen, obwohl von einem Agenten geändert oder gelöscht: ${listed(conflicts)}. Im Projekt gilt jetzt der Stand von ${device}, ohne die Änderungen des Agenten. Was er geschrieben hat, liegt auf ${device} daneben, mit der Endung .conflict-norv.${movedText(movedAway)} Sieh nach, was in den Dateien steht, bevor du sie benutzt oder verschickst.`;
}

/** Tells people and agents that both the person's folder and the server have versions of these files. */
export function otherVersions(
  project: string | null,
  device: string,
  { conflicts, movedAway }: SyncResult,
): string {
  return `Auf ${device} liegen im Ordner von „${project}“ andere Fassungen als auf dem Server: ${listed(conflicts)}. Die im Ordner gelten jetzt, auch für die Agenten. Die vom Server liegen mit der Endung .conflict-norv daneben (zum Öffnen umbenennen, etwa in „Angebot 2.docx“). Nach einem eingespielten Backup oder auf einem neuen Gerät sind sie meist neuer.${movedText(movedAway)}`;
}

/** Tells a person that the server has brought files into their folder, which they may have deleted there. */
export function returnedFiles(project: string | null, device: string, paths: readonly string[]): string {
  return `Auf ${device} fehlten im Ordner von „${project}“ Dateien, die der Server noch hat. Sie liegen jetzt auch dort: ${listed(paths)}. Hattest du sie gelöscht oder umbenannt, lösche sie noch einmal.`;
}

/** Names the files that have no version beside them, because an agent has moved or deleted them. */
function movedText(paths: readonly string[] = []): string {
  if (paths.length === 0) return '';
  return ` Ohne Fassung daneben, weil von einem Agenten verschoben oder gelöscht: ${listed(paths)}. Nach einem Verschieben fehlt am neuen Ort, was auf dem Gerät geändert wurde.`;
}

/** Tells a person that agents have replaced or deleted files in their folder today. */
export function replacedInFolder(
  project: string | null,
  device: string,
  removed: readonly string[],
  kept: NonNullable<SyncResult['kept']>,
): string {
  const deleted = removed.length > 0 ? ` oder gelöscht (${listed(removed)})` : '';
  return `Ein Agent hat für jemand anderen im Team auf ${device} im Ordner von „${project}“ Dateien ersetzt${deleted}. ${keptText(device, kept)}. Was heute noch dazukommt, liegt auch dort.`;
}

/** Says where the replaced versions are kept, without a full stop. */
export function keptText(device: string, { folder, paths }: NonNullable<SyncResult['kept']>): string {
  const versions = counted(paths.length, 'ersetzte Fassung liegt', 'ersetzte Fassungen liegen');
  return `${versions} noch 30 Tage auf ${device} in ${folder}: ${listed(paths)}`;
}

/**
 * Says which documents were changed on the disk while a program had them open. `folder` has the new versions, too, unless
 * there was no room.
 */
export function stillOpenText(paths: readonly string[], folder: string | null): string {
  const saved =
    folder === null ? '' : ` Hast du schon gespeichert, liegt seine Fassung noch 30 Tage in ${folder}.`;
  return `Noch in einem Programm geöffnet: ${listed(paths)}. Hat der Agent daran etwas geändert, siehst du es dort erst, wenn du neu öffnest. Tu das, bevor du speicherst oder etwas verschickst.${saved}`;
}

/** Says that the earlier content of files is gone. */
export function lostText(paths: readonly string[]): string {
  return `Ersetzt oder gelöscht, ohne dass die Fassung davor aufgehoben ist: ${listed(paths)}. Brauchst du sie noch, hol sie aus deinem Backup.`;
}

/** Says that replaced versions could not be kept yet. */
export function noRoomText(paths: readonly string[]): string {
  const versions = counted(paths.length, 'ersetzte Fassung', 'ersetzte Fassungen');
  return `Kein Platz, um ${versions} aufzuheben: ${listed(paths)}. ${MAKE_ROOM} Norvd holt es nach, sobald wieder ein Agent im Ordner arbeitet.`;
}

function joined(...texts: (string | false | null)[]): string | null {
  return texts.filter(Boolean).join(' ') || null;
}
