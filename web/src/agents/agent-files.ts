import type { Agent, AgentFiles } from '@norv/shared/records/agent';
import { useRef } from 'react';
import { api } from '../client/api/index.ts';
import { useLoaded } from '../client/use-loaded.ts';

/** Everything about an agent except what it is doing right now: another text when its files may have changed. */
export function settingsOf({ status, ...settings }: Agent): string {
  return JSON.stringify(settings);
}

export interface LoadedAgentFiles {
  files: AgentFiles | null;
  /** Why the last load failed. The files from before stay. */
  error: string | null;
  isLoading: boolean;
  /** Asks once more, for a button such as "Noch einmal". */
  retry: () => void;
  /** Loads the files after a save, and resolves when the new ones are there. */
  reload: () => Promise<void>;
}

/** The files that make up an agent. They are loaded again with each other `version`, such as `settingsOf` the agent. */
export function useAgentFiles(agentId: string, version: string): LoadedAgentFiles {
  const { data, error, isLoading, reload, replace } = useLoaded(
    `files ${agentId}`,
    () => api.files(agentId),
    version,
  );
  const newest = useRef(0);

  return {
    files: data ?? null,
    error,
    isLoading,
    retry: reload,
    async reload() {
      newest.current += 1;
      const turn = newest.current;
      try {
        const files = await api.files(agentId);
        if (turn === newest.current) replace(files);
      } catch {
        reload();
      }
    },
  };
}
