import { sharedValue, useSharedValue } from '../../../client/shared-value.ts';

export interface NewProjectRequest {
  /** The parent of the new project. */
  parentId?: string;
}

const request = sharedValue<NewProjectRequest | null>(null);

/** Opens the dialog for a new project. Each call starts with an empty form. */
export function openNewProject(options: NewProjectRequest = {}): void {
  request.set({ ...options });
}

export function closeNewProject(): void {
  request.set(null);
}

/**
 * The current request, for the dialog. Null while the dialog is closed, and a new object for each call of
 * `openNewProject`.
 */
export function useNewProjectRequest(): NewProjectRequest | null {
  return useSharedValue(request);
}
