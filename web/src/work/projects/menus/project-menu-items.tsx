/*
 * Looks the project up in the store by its id and turns it into a list of actions, drawing nothing
 * while none is found; without `leave`, dialog actions run at once.
 */
import { selectProject } from '../../../client/selectors.ts';
import { useAppStore } from '../../../client/store.ts';
import { ActionList } from '../../../widgets/action-list.tsx';
import { projectActions } from './project-actions.tsx';

export interface ProjectMenuItemsProps {
  projectId: string;
  /** Runs the actions that open a dialog. */
  leave?: (action: () => void) => void;
}

export function ProjectMenuItems({ projectId, leave = (action) => action() }: ProjectMenuItemsProps) {
  const project = useAppStore((state) => selectProject(state, projectId));
  return project && <ActionList actions={projectActions(project, leave)} />;
}
