/*
 * Turns the Mac folder settings into the German sentences of the settings page, without state or
 * requests. One function explains the whole list, the other describes a single folder and picks
 * its wording by how the folder is reached: through a node or as a mount. The order of the checks
 * decides which sentence wins when several flags are set.
 */
import type { MacFolderSetting } from '@norv/shared/records/settings';

export interface FolderState {
  /** The path of the folder on the agents' computers. */
  mount?: string;
  /**
   * Undefined is allowed explicitly because remoteState passes on a hint that may be missing.
   */
  text?: string | undefined;
  isFailed?: boolean;
}

/**
 * An unfinished sentence: both texts below complete it with their own last words.
 */
const FOR_YOU_ALONE = 'Gilt nur für dich, nicht für Mitglieder, Runden oder';

/** Explains what agents can do with the folders, and for which rights macOS will ask. */
export function macFoldersText(folders: readonly MacFolderSetting[]): string {
  // One folder reached through a node is enough to switch the text for the whole list, and the
  // first such folder supplies the device name.
  const remote = folders.find(({ via }) => via === 'node');
  if (remote) {
    return `Downloads, Dokumente und Schreibtisch deines Macs „${remote.device ?? 'Mac'}“ lesen deine Agenten im Chat über die Norvd-App — sie sehen den Inhalt und holen Dateien als Kopie in ihren Chat-Ordner, ändern können sie nichts. macOS fragt beim ersten Mal je Ordner nach, ob Norv zugreifen darf. ${FOR_YOU_ALONE} Läufe von außen. Hat ein Agent im Chat einen dieser Ordner gelesen, fragt Norvd bei jedem Netzzugriff danach.`;
  }
  return `Downloads, Dokumente und Schreibtisch deines Macs liegen im Computer deiner Agenten schreibgeschützt unter /home/norv/Mac-… — sie lesen darin (PDF, CSV, Ordner), ändern können sie nichts. macOS fragt beim ersten Mal je Ordner nach, ob Docker zugreifen darf. ${FOR_YOU_ALONE} Aufträge von außen. Hat ein Agent im Chat einen dieser Ordner gelesen, fragt Norvd bei jedem Netzzugriff danach; ein Auftrag liest sie nur nach deinem Klick.`;
}

/** Whether agents can read a folder at the moment, in words. */
export function macFolderState(folder: MacFolderSetting): FolderState {
  return folder.via === 'node' ? remoteState(folder) : mountedState(folder);
}

/**
 * Waiting is tested before the failure, so readable false with waiting true asks for permission
 * instead of showing an error. If readable is neither true nor false and nothing is waiting, the
 * last sentence announces the macOS question.
 */
function remoteState({ label, enabled, readable, waiting, hint, device }: MacFolderSetting): FolderState {
  const mac = device ?? 'deinem Mac';
  if (!enabled) return {};
  if (readable) return { text: `Über die Norvd-App auf ${mac} lesbar.` };
  if (waiting) return { text: `Wartet auf deine Antwort an macOS — erlaube Norv den Zugriff auf ${label}.` };
  if (readable === false) return { text: hint, isFailed: true };
  return { text: `Über die Norvd-App auf ${mac} — macOS fragt beim ersten Lesen nach.` };
}

/**
 * The mount path is returned in every case, even for a disabled folder. Unlike in remoteState,
 * readable null comes before waiting: with both set, the text is "Wird geprüft …".
 */
function mountedState({ label, mount, enabled, readable, waiting, hint }: MacFolderSetting): FolderState {
  if (!enabled) return { mount };
  if (readable) return { mount, text: 'Geprüft: der Ordner ist im Computer lesbar.' };
  if (readable === null) return { mount, text: 'Wird geprüft …' };
  if (waiting) {
    const text = `Wartet auf deine Antwort an macOS — erlaube Docker bzw. OrbStack den Zugriff auf ${label}.`;
    return { mount, text };
  }
  return { mount, text: hint ?? 'Der Ordner ist im Computer nicht lesbar.', isFailed: true };
}
