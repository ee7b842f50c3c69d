/*
 * Picks what the projects section shows from the id it is given: the list without an id, the
 * project's page when the store has it, and otherwise a notice with a way back to the list.
 */
import { replaceRoute } from '../../../client/router.ts';
import { selectProject } from '../../../client/selectors.ts';
import { useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { FolderIcon } from '../../../ui/icons.ts';
import { EmptyState } from '../../../widgets/page.tsx';
import { ProjectPage } from '../page/project-page.tsx';
import { ProjectsList } from './projects-list.tsx';

/** The section "Projekte": all projects, or the page of one. */
export function ProjectsScreen({ projectId }: { projectId: string | undefined }) {
  const project = useAppStore((state) => selectProject(state, projectId));
  if (!projectId) return <ProjectsList />;
  // The key mounts a new page for each project, so local state from one project doesn't carry over
  // to the next.
  if (project) return <ProjectPage key={project.id} project={project} />;
  return (
    <EmptyState
      icon={<FolderIcon aria-hidden />}
      title="Projekt nicht gefunden"
      text="Vielleicht wurde es archiviert."
      action={<Button onClick={() => replaceRoute({ section: 'projects' })}>Alle Projekte</Button>}
    />
  );
}
