import { navigate } from '../client/router.ts';
import { selectProject } from '../client/selectors.ts';
import { getAppState } from '../client/store.ts';
import { taskIdOf } from '../client/wishes/index.ts';
import { toast } from '../ui/layers/toast.tsx';

/**
 * A listener for `onUnseenFailure`: tells a person of a wish that has failed, for example because their phone was locked
 * for hours.
 */
export function showFailedWish(about: string, error: string): void {
  const id = taskIdOf(about);
  const project = selectProject(getAppState(), about);
  const action = id
    ? { label: 'Zum Auftrag', onClick: () => navigate({ section: 'tasks', id }) }
    : project && { label: 'Zum Projekt', onClick: () => navigate({ section: 'projects', id: project.id }) };
  toast.error(error, { duration: Number.POSITIVE_INFINITY, action });
}
