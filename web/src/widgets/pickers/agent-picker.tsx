import type { Agent } from '@norv/shared/records/agent';
import { useMemo } from 'react';
import { byId } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Combobox, type ComboboxOption } from '../../ui/combobox.tsx';

export interface AgentPickerProps {
  /** An agent's id, or empty for nobody. */
  value: string;
  onChange: (agentId: string) => void;
  /** What stands there, and in the list, for nobody. */
  emptyText?: string;
  /** Offers these agents alone, in this order. */
  only?: readonly string[] | undefined;
  disabled?: boolean;
  /** Of the button, for a label that points at it. */
  id?: string;
  /** The accessible name, where neither a `Field` nor a label gives one. */
  label?: string;
  className?: string;
}

/** Chooses one agent, or nobody. */
export function AgentPicker({
  value,
  onChange,
  emptyText = 'Keine Leitung',
  only,
  ...control
}: AgentPickerProps) {
  const all = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const agents = useMemo(() => (only ? only.flatMap((id) => byId(all, id) ?? []) : all), [all, only]);
  const options = useMemo(
    (): ComboboxOption[] => [
      { value: '', keywords: `${emptyText} keine niemand`, label: emptyText },
      ...agents.map((agent) => ({
        value: agent.id,
        keywords: `${agent.name} ${agent.role}`,
        label: agent.name,
        text: agent.role,
        icon: <AgentAvatar agent={agent} size="md" status={false} />,
      })),
    ],
    [agents, emptyText],
  );
  const chosen = byId(agents, value);
  return (
    <Combobox
      {...control}
      value={chosen ? value : ''}
      onChange={onChange}
      options={options}
      search="Agent suchen…"
      noMatch="Kein Agent gefunden."
      isEmpty={!chosen}
      display={
        chosen ? (
          <>
            <AgentAvatar agent={chosen} size="md" status={false} />
            <span className="grid min-w-0">
              <span className="truncate font-medium">{chosen.name}</span>
              {chosen.role && <span className="truncate text-label text-text-3">{chosen.role}</span>}
            </span>
          </>
        ) : (
          <span className="truncate">{emptyText}</span>
        )
      }
    />
  );
}
