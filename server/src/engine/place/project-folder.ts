import { missingFolder } from '#services/projects/paths.ts';
import type { Engine } from '../index.ts';

/**
 * A person may have moved or renamed their own folder, and a run would create a new one in its place. A folder on
 * another device has a mirror here.
 */
export function projectFolderMissing(
  { store }: Pick<Engine, 'store'>,
  projectId: string | null,
): string | null {
  if (!projectId || store.projectArchived(projectId)) return null;
  const place = store.projectPlaces('external').find(({ id }) => id === projectId);
  const missing = place && !place.deviceId ? missingFolder(place.path) : null;
  return missing && `${missing}. Leg ihn wieder dorthin.`;
}
