import type { Agent, AgentFiles } from '@norv/shared/records/agent';
import { useRef } from 'react';
import { api } from '../client/api/index.ts';
import { useLoaded } from '../client/loading/use-loaded.ts';

/** The agent's record as text, without its status. The text changes whenever the agent's files may have changed. */
export function settingsOf({ status, ...settings }: Agent): string {
  return JSON.stringify(settings);
}

export interface LoadedAgentFiles {
  files: AgentFiles | null;
  /** The error of the last load. Previously loaded files are kept. */
  error: string | null;
  isLoading: boolean;
  /** Loads again after an error, for a button such as "Noch einmal". */
  retry: () => void;
  /** Loads the files again after a save. Resolves when the new files have arrived. */
  reload: () => Promise<void>;
}

/**
 * Loads the files that define an agent. They load again whenever `version` changes, for which `settingsOf` can be
 * used.
 */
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
