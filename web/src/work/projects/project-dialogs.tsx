/**
 * The dialogs about projects.
 *
 * Keep in mind:
 * - Open the dialog for a new project with `openNewProject`, and take a project's menu from `menus/`. The dialogs of
 *   that menu stand at the root of the page, because the row with the menu can go at any time.
 * - Sums over a project and everything below it come from `projectSums` (`web/src/client/rules/project-tree.ts`), which
 *   walks through a list of projects once.
 * - `useProjectDetails` loads texts, files and history again when the project's record changes.
 * - Edits of the settings live in the page and not in its side panel, so closing the panel loses nothing.
 * - Everybody sees a project, so offer only `useProjectAgentIds` as its lead and members.
 */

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
