import { lazyView } from '../../shell/lazy-view.tsx';
import { OpenedOnce } from '../../shell/opened-once.tsx';
import { useProjectDialog } from './menus/open-dialog.ts';
import { useNewProjectRequest } from './new/request.ts';

const ProjectDialogs = lazyView(async () => (await import('./project-dialogs.tsx')).ProjectDialogs);

/** Mounted once in the page. Shows the dialogs that `openNewProject` and the menus of projects open. */
export function ProjectDialogHost() {
  const request = useNewProjectRequest();
  const dialog = useProjectDialog();
  return (
    <OpenedOnce open={request !== null || dialog !== null}>
      <ProjectDialogs />
    </OpenedOnce>
  );
}
