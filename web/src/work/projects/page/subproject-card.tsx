/*
 * Renders a link to a subproject with its name, its status and one line of details. The lead's
 * name and the sums come from the store, so the card needs only the project.
 */
import type { Project } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { routeHash } from '../../../client/router.ts';
import { projectSums } from '../../../client/rules/project-tree.ts';
import { selectAgent } from '../../../client/selectors.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { FolderIcon } from '../../../ui/icons.ts';
import { ProjectStatusDot } from '../../../widgets/records/projects.tsx';
import { PROJECT_STATUS_LABELS } from '../records.ts';

/** A subproject on the page of its parent. */
export function SubprojectCard({ p: project }: { p: Project }) {
  const lead = useAppStore((state) => selectAgent(state, project.lead)?.name);
  const { running, waiting } = useAppStore(({ app }) => projectSums(app?.projects ?? emptyList, project.id));
  // An active status isn't mentioned, and neither are a missing lead or numbers of zero. If
  // nothing is left, the joined text is empty and the line falls back to the goal, then to "noch
  // leer". A paused project without a lead and without work shows just "pausiert".
  const parts = [
    project.status !== 'active' && PROJECT_STATUS_LABELS[project.status],
    lead,
    running > 0 && counted(running, 'läuft', 'laufen'),
    waiting > 0 && counted(waiting, 'wartet', 'warten'),
  ].filter(Boolean);
  return (
    <a
      href={routeHash({ section: 'projects', id: project.id })}
      className="grid min-w-0 gap-0.5 rounded-card border border-line px-3 py-2.5 transition-colors hover:border-line-strong hover:bg-quiet"
    >
      <span className="flex items-center gap-2">
        <FolderIcon aria-hidden className="flex-none text-text-3" />
        <span className="min-w-0 flex-1 truncate font-medium">{project.name}</span>
        <ProjectStatusDot project={project} />
      </span>
      <span className="truncate text-label text-text-3">
        {parts.join(' · ') || project.goal || 'noch leer'}
      </span>
    </a>
  );
}
