import type { Agent, AgentFiles } from '@norv/shared/records/agent';
import { useCallback, useEffect, useRef, useState } from 'react';
import { api } from '../client/api/index.ts';

/**
 * The files that make up an agent, and how to load them anew. They are loaded again whenever anything about the agent
 * changes, or `key`: what else may have written to them.
 */
export function useAgentFiles(agent: Agent, key = ''): [AgentFiles | null, () => Promise<void>] {
  const [files, setFiles] = useState<AgentFiles | null>(null);
  const latest = useRef(0);
  const { id } = agent;

  const reload = useCallback(async () => {
    latest.current += 1;
    const turn = latest.current;
    try {
      const answer = await api.files(id);
      if (turn === latest.current) setFiles(answer);
    } catch {
      // What was there stays.
    }
  }, [id]);

  const record = JSON.stringify(agent);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the record and the key only say when
  useEffect(() => {
    void reload();
    return () => {
      latest.current += 1;
    };
  }, [reload, record, key]);

  // Never another agent's, while the ones asked for are on their way.
  return [files?.agentId === id ? files : null, reload];
}
