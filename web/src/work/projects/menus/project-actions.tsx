/*
 * Builds a project's menu as data, which the caller renders. Creating, renaming and archiving only
 * open something and go through `leave`, pinning calls the API directly, and the department entry
 * brings its own submenu as a ready element.
 */
import type { Project } from '@norv/shared/records/project';
import { api } from '../../../client/api/index.ts';
import { canHaveSubproject } from '../../../client/rules/project-tree.ts';
import { ArchiveIcon, FolderIcon, PencilIcon, PinIcon, PinOffIcon } from '../../../ui/icons.ts';
import type { Action, MenuPart } from '../../../widgets/action-list.tsx';
import { toastError } from '../../../widgets/toast-error.ts';
import { openNewProject } from '../new/request.ts';
import { DepartmentMenu } from './department-menu.tsx';
import { openProjectDialog } from './open-dialog.ts';

/**
 * The actions in a project's menu. Actions that open a dialog are run through `leave`, so that a menu in a sheet can
 * close the sheet first.
 */
export function projectActions(
  project: Project,
  leave: (action: () => void) => void,
): readonly (Action | MenuPart)[] {
  const { id, parentId, pinned, departmentId } = project;
  // The order here is the order of the list. The pin entry is spread in only for a project without
  // a parent, so subprojects can't be pinned from this menu.
  return [
    {
      key: 'new',
      label: 'Neues Unterprojekt',
      icon: <FolderIcon aria-hidden />,
      disabled: !canHaveSubproject(project),
      // The inner function runs when `leave` calls it, not on the click itself. The id of this
      // project becomes the parent of the new one.
      onSelect: () => leave(() => openNewProject({ parentId: id })),
    },
    {
      key: 'rename',
      label: 'Umbenennen',
      icon: <PencilIcon aria-hidden />,
      onSelect: () => leave(() => openProjectDialog({ type: 'rename', projectId: id })),
    },
    { key: 'department', part: <DepartmentMenu target={{ projectId: id }} current={departmentId} /> },
    ...(parentId
      ? []
      : [
          {
            key: 'pin',
            label: pinned ? 'Lösen' : 'Anheften',
            icon: pinned ? <PinOffIcon aria-hidden /> : <PinIcon aria-hidden />,
            // Opens no dialog, so it needs no `leave`. It sends the opposite of the value the menu
            // was built with: a pinned project sends `pinned: false`. Nothing is changed locally
            // beforehand, so a failure needs only the toast.
            onSelect: () => void api.updateProject(id, { pinned: !pinned }).catch(toastError),
          },
        ]),
    {
      key: 'archive',
      label: 'Archivieren',
      icon: <ArchiveIcon aria-hidden />,
      destructive: true,
      group: true,
      // Only asks for the dialog. The project is archived after the person confirms there.
      onSelect: () => leave(() => openProjectDialog({ type: 'archive', projectId: id })),
    },
  ];
}
