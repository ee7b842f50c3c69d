import type { MachineName } from '@norv/shared/machine-name';
import { type ClientState, getAppState, useAppStore } from '../client/store.ts';

const select = ({ app }: ClientState): MachineName => app?.machine ?? 'Mac';

/** The word for the daemon's machine in texts. */
export function useMachineName(): MachineName {
  return useAppStore(select);
}

/** The same outside of components. */
export function currentMachineName(): MachineName {
  return select(getAppState());
}
