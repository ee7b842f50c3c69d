import type { MachineName } from '@norv/shared/installation/machine-name';
import { type ClientState, getAppState, useAppStore } from '../../client/store.ts';

const select = ({ app }: ClientState): MachineName => app?.machine ?? 'Mac';

/** Returns the word for the daemon's machine in texts, such as "Mac". */
export function useMachineName(): MachineName {
  return useAppStore(select);
}

/** Like `useMachineName`, for use outside components. */
export function currentMachineName(): MachineName {
  return select(getAppState());
}
