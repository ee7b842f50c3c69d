import type { DepartmentRef } from '@norv/shared/team/departments';
import { counted } from '@norv/shared/text';

/** The departments with the same parent, including this one, in the order of the file. */
export function siblingsOf<D extends DepartmentRef>(
  department: DepartmentRef,
  departments: readonly D[],
): D[] {
  return departments.filter(({ parentId }) => parentId === department.parentId);
}

/** All ids after swapping a department with its neighbour on the same level. Null if there is no such neighbour. */
export function movedIds(
  department: DepartmentRef,
  step: 1 | -1,
  departments: readonly DepartmentRef[],
): string[] | null {
  const siblings = siblingsOf(department, departments).map(({ id }) => id);
  const other = siblings[siblings.indexOf(department.id) + step];
  if (other === undefined) return null;
  return departments.map(({ id }) => (id === department.id ? other : id === other ? department.id : id));
}

export interface DeleteImpact {
  agents: number;
  projects: number;
  /** The name of the parent department, or null for a top-level department. */
  parentName: string | null;
  hasChildren: boolean;
}

/** Describes what happens to the contents of a department when it is deleted. */
export function deleteImpactText({ agents, projects, parentName, hasChildren }: DeleteImpact): string {
  const parts = [
    agents > 0 && counted(agents, 'Agent', 'Agenten'),
    projects > 0 && counted(projects, 'Projekt', 'Projekte'),
  ].filter(Boolean);
  const verb = agents + projects === 1 ? 'rückt' : 'rücken';
  const sentences = [
    parts.length > 0
      ? `${parts.join(' und ')} ${verb} nach „${parentName ?? 'Ohne Abteilung'}“.`
      : 'Keine Agenten oder Projekte betroffen.',
    hasChildren && 'Die Unterabteilungen rücken auf die oberste Ebene.',
    'Chats, Aufträge und Kosten bleiben unberührt.',
  ];
  return sentences.filter(Boolean).join(' ');
}
