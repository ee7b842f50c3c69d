/*
 * Renders a project as a clickable row with its icon, name, one-line summary and status. The row
 * takes the lead's name and the sums over the project's subtree from the store and hands both to
 * `summary`, which chooses the words. `summary` itself reads no state, so its result follows from
 * its arguments and the status labels.
 */
import type { Project } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { memo } from 'react';
import { routeHash } from '../../../client/router.ts';
import { projectSums, type SubtreeSums } from '../../../client/rules/project-tree.ts';
import { selectAgent } from '../../../client/selectors.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { ChevronRightIcon } from '../../../ui/icons.ts';
import { ProjectBreadcrumb } from '../../../widgets/pickers/project-breadcrumb.tsx';
import { ProjectStatusDot } from '../../../widgets/records/projects.tsx';
import { ProjectIcon } from '../project-icon.tsx';
import { PROJECT_STATUS_LABELS } from '../records.ts';

export interface ProjectRowProps {
  p: Project;
  /** Shows the parent projects. */
  withPath?: boolean;
}

/**
 * A project in a list. Its link covers the whole row, below the links to the parent projects. Memoised, so that the
 * rows that stay don't render again while the person types a search.
 */
export const ProjectRow = memo(function ProjectRow({ p: project, withPath }: ProjectRowProps) {
  // Undefined when no agent is found for the lead. `summary` then leaves that part out.
  const lead = useAppStore((state) => selectAgent(state, project.lead)?.name);
  // The sums need the list of all projects, not just this one, because they cover the projects
  // below it.
  const sums = useAppStore(({ app }) => projectSums(app?.projects ?? emptyList, project.id));
  // `relative` makes this element the frame for the link's `after:absolute after:inset-0` overlay;
  // without it the click area would spread beyond the row. The breadcrumb has `relative z-1` to
  // stay clickable above that overlay. The browser may skip rendering rows that are off screen,
  // and the intrinsic size of 4rem, equal to `min-h-16`, keeps the scroll height steady meanwhile.
  return (
    <div className="relative flex min-h-16 items-center gap-3 px-4 py-2.5 [contain-intrinsic-block-size:auto_4rem] [content-visibility:auto] hover:bg-quiet">
      <span className="grid size-9 flex-none place-items-center rounded-control bg-quiet text-text-2 max-xs:hidden">
        <ProjectIcon project={project} />
      </span>
      <div className="grid min-w-0 flex-1 gap-0.5">
        <a
          href={routeHash({ section: 'projects', id: project.id })}
          className="truncate text-head font-medium after:absolute after:inset-0 focus-visible:outline-none focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-focus"
        >
          {project.name}
        </a>
        <span className="flex min-w-0 items-center gap-x-1.5 text-ui text-text-3">
          {withPath && project.parentId && (
            <>
              <ProjectBreadcrumb projectId={project.parentId} className="relative z-1 max-w-1/2 flex-none" />
              <span aria-hidden>·</span>
            </>
          )}
          <span className="min-w-0 truncate">{summary(project, sums, lead)}</span>
        </span>
      </div>
      <ProjectStatusDot project={project} />
      <ChevronRightIcon aria-hidden className="flex-none text-text-3" />
    </div>
  );
});

/** Summarises a project in one line. */
export function summary({ status, goal }: Project, sums: SubtreeSums, lead: string | undefined): string {
  const { below, running } = sums;
  // Zero counts, a missing lead and the status "active" become falsy and are filtered out, so no
  // stray separators remain. With `below` 0, `running` 0, the lead "Ada" and an active project,
  // the line is just "Ada".
  const parts = [
    below > 0 && counted(below, 'Unterprojekt', 'Unterprojekte'),
    running > 0 && counted(running, 'läuft', 'laufen'),
    lead,
    status !== 'active' && PROJECT_STATUS_LABELS[status],
  ].filter(Boolean);
  // The goal shows only when no part is left, and "Noch leer" only when the goal is empty as well.
  return parts.join(' · ') || goal || 'Noch leer';
}
