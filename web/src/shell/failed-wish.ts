import { openViewer } from '../client/loading/loaders.ts';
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
  toast.error(error, { duration: Number.POSITIVE_INFINITY, action: wayTo(about) });
}

function wayTo(about: string): { label: string; onClick: () => void } | undefined {
  const state = getAppState();
  const id = taskIdOf(about);
  if (id) return { label: 'Zum Auftrag', onClick: () => navigate({ section: 'tasks', id }) };
  if (selectProject(state, about)) {
    return { label: 'Zum Projekt', onClick: () => navigate({ section: 'projects', id: about }) };
  }
  if (!state.liveArtifacts?.[about]) return undefined;
  return { label: 'Zur Seite', onClick: () => openViewer({ type: 'artifact', id: about }) };
}
