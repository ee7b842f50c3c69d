import { useAppStore } from '../../client/store.ts';

/** Whether the daemon simulates all agents without a model, as it does on a machine without the Claude CLI. */
export function useIsMock(): boolean {
  return useAppStore(({ app }) => app?.runtime.name === 'mock');
}
