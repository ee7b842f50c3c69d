import type { FolderDevices } from '@norv/shared/api/projects';
import type { Project, ProjectFolderCheck } from '@norv/shared/records/project';
import { projectAncestors } from '../../../client/rules/project-tree.ts';

const RULES = '## Regeln\n- Preise immer netto\n- Quellen mit Datum nennen';

export const BRIEFING_EXAMPLE_OWN = RULES;
export const BRIEFING_EXAMPLE = `${RULES}\n\n## Ergebnis\n- Eine CSV-Tabelle in results/`;

/** The hint below the briefing if the chosen folder already has a project. */
export const KEPT_HINT =
  'Ziel, Leitung, Mitglieder und Briefing bleiben, wie sie in diesem Projekt stehen. Ändern kannst du sie danach auf seiner Seite.';

/** The projects whose briefings a new project in `parent` inherits, the nearest first. */
function inheritedParents(projects: readonly Project[], parent: Project): Project[] {
  const chain = projectAncestors(projects, parent.id).reverse();
  const end = chain.findIndex(({ inherits }) => !inherits);
  return end < 0 ? chain : chain.slice(0, end + 1);
}

export function briefingHint(projects: readonly Project[], parent: Project | undefined): string {
  const everybody =
    'Jeder Agent darf im Projekt arbeiten; die Leitung übernimmt, wenn du auf der Projektseite schreibst.';
  if (!parent) return `Leer lassen legt eine Vorlage mit Ziel, Regeln und Ergebnis an. ${everybody}`;
  const parents = inheritedParents(projects, parent);
  const from = parents.length > 1 ? `${parents.length} Eltern` : `„${parent.name}“`;
  return `Erbt das Briefing von ${from}. ${everybody}`;
}

/** The hint below the path while no device is chosen. */
export function pathHint(devices: FolderDevices | undefined): string {
  if (devices?.isRelayOnly) {
    return 'Norvd ist unsichtbar (nur über den Relay erreichbar) — Ordner auf deinem Mac gehen hier nicht. Gib einen Pfad auf dem Server an.';
  }
  return devices && !devices.local.mac
    ? 'Kein Mac verbunden — öffne die Norvd-App auf deinem Mac, dann erscheint er hier. Ohne Gerät: Pfad auf dem Server.'
    : 'Pfad auf dem Rechner, auf dem norvd läuft. In der Mac-App öffnet sich der Finder-Dialog.';
}

/** The label of the create button. `existing` is set when the chosen folder already is a project. */
export function createLabel(
  existing: ProjectFolderCheck['existing'] | undefined,
  hasParent: boolean,
): string {
  if (existing) return existing.moves ? 'Projekt umhängen' : 'Projekt zurückholen';
  return hasParent ? 'Unterprojekt anlegen' : 'Projekt anlegen';
}

/** The notice after a project was created. `check` is the result of checking an own folder. */
export function createdToast(
  { name, parentId, path }: Project,
  check: ProjectFolderCheck | null,
): { title: string; description?: string } {
  if (!check) return { title: `${parentId ? 'Unterprojekt' : 'Projekt'} „${name}“ angelegt` };
  const { existing, deviceName } = check;
  const description = deviceName ? `${deviceName}: ${path}` : path;
  if (!existing) return { title: `Projekt „${name}“ angelegt`, description };
  const title = existing.moves
    ? `„${name}“ hängt jetzt an ${deviceName ?? 'diesem Rechner'}`
    : `„${name}“ ist wieder da`;
  return { title, description };
}
