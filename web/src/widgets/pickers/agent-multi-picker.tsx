import { useMemo } from 'react';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { ChoiceChips } from './choice-chips.tsx';

export interface AgentMultiPickerProps {
  /** Agent ids, in the order in which they were chosen. */
  selection: readonly string[];
  onChange: (agentIds: string[]) => void;
  /** Isn't offered, such as the lead who is chosen elsewhere. */
  exclude?: string | null | undefined;
}

/** Chooses several agents. */
export function AgentMultiPicker({ selection, onChange, exclude }: AgentMultiPickerProps) {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const chips = useMemo(
    () =>
      agents
        .filter(({ id }) => id !== exclude)
        .map((agent) => ({
          id: agent.id,
          name: agent.name,
          icon: <AgentAvatar agent={agent} size="xs" status={false} />,
        })),
    [agents, exclude],
  );
  if (chips.length === 0) return <p className="text-ui text-text-3">Keine weiteren Agenten.</p>;
  return <ChoiceChips label="Agenten" chips={chips} selection={selection} onChange={onChange} />;
}
