import type { DepartmentRef } from '@norv/shared/departments';
import { counted } from '../../widgets/format.ts';

/** The departments of the same level around one, in the order of the file. */
export function siblingsOf<D extends DepartmentRef>(
  department: DepartmentRef,
  departments: readonly D[],
): D[] {
  return departments.filter(({ parentId }) => parentId === department.parentId);
}

/** All ids after one department has changed places with its neighbour; null where there is none. */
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
  /** The name of the department above it; null for one at the top. */
  parentName: string | null;
  hasChildren: boolean;
}

/** What becomes of everything in a department that is deleted. */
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
