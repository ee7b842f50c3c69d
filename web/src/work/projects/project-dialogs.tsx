import { ProjectMenuDialogs } from './menus/project-menu-dialogs.tsx';
import { NewProjectDialog } from './new/new-project-dialog.tsx';

export function ProjectDialogs() {
  return (
    <>
      <NewProjectDialog />
      <ProjectMenuDialogs />
    </>
  );
}
