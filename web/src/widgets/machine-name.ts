import type { MachineName } from '@norv/shared/machine-name';
import { type ClientState, getAppState, useAppStore } from '../client/store.ts';

const select = ({ app }: ClientState): MachineName => app?.machine ?? 'Mac';

/** What texts call the machine on which the daemon runs. */
export function useMachineName(): MachineName {
  return useAppStore(select);
}

/** The same outside of components. */
export function currentMachineName(): MachineName {
  return select(getAppState());
}
