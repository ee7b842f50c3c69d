import { sharedValue, useSharedValue } from '../../../ui/shared-value.ts';

export interface NewProjectRequest {
  /** The project in which the new one is to lie. */
  parentId?: string;
}

const request = sharedValue<NewProjectRequest | null>(null);

/** Opens the dialog for a new project, from wherever. Each call begins with an empty form. */
export function openNewProject(options: NewProjectRequest = {}): void {
  request.set({ ...options });
}

export function closeNewProject(): void {
  request.set(null);
}

/** For the dialog: null while it is closed, and another object with each call. */
export function useNewProjectRequest(): NewProjectRequest | null {
  return useSharedValue(request);
}
