import { useMemo } from 'react';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { ChoiceChips } from './choice-chips.tsx';

export interface AgentMultiPickerProps {
  /** Agent ids, in the order in which they were chosen. */
  selection: readonly string[];
  onChange: (agentIds: string[]) => void;
  /** The id of an agent that isn't offered, such as the lead, who is chosen elsewhere. */
  exclude?: string | null | undefined;
  /** Offers only these agents. */
  only?: readonly string[] | undefined;
}

/** Chooses several agents. */
export function AgentMultiPicker({ selection, onChange, exclude, only }: AgentMultiPickerProps) {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const chips = useMemo(
    () =>
      agents
        .filter(({ id }) => id !== exclude && (!only || only.includes(id)))
        .map((agent) => ({
          id: agent.id,
          name: agent.name,
          icon: <AgentAvatar agent={agent} size="xs" status={false} />,
        })),
    [agents, exclude, only],
  );
  if (chips.length === 0) return <p className="text-ui text-text-3">Keine weiteren Agenten.</p>;
  return <ChoiceChips label="Agenten" chips={chips} selection={selection} onChange={onChange} />;
}
