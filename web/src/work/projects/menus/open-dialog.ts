import { sharedValue, useSharedValue } from '../../../client/shared-value.ts';

export interface ProjectDialog {
  type: 'rename' | 'archive';
  projectId: string;
}

const current = sharedValue<ProjectDialog | null>(null);

/**
 * Opens a dialog about a project. The dialogs are rendered at the root of the page, because the menu that opens one
 * closes, and its row can disappear from the list at any time.
 */
export function openProjectDialog(dialog: ProjectDialog): void {
  current.set(dialog);
}

export function closeProjectDialog(): void {
  current.set(null);
}

export function useProjectDialog(): ProjectDialog | null {
  return useSharedValue(current);
}
