import type { Agent } from '@norv/shared/records/agent';
import { useMemo } from 'react';
import { byId } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Combobox, type ComboboxOption } from '../../ui/controls/combobox.tsx';

export interface AgentPickerProps {
  /** The id of an agent, or an empty string for none. */
  value: string;
  onChange: (agentId: string) => void;
  /** The text for choosing no agent. */
  emptyText?: string;
  /** Offers only these agents, in this order. */
  only?: readonly string[] | undefined;
  disabled?: boolean;
  /** The id of the button, for a label element that refers to it. */
  id?: string;
  /** The accessible name, needed when neither a `Field` nor a label element gives one. */
  label?: string;
  className?: string;
}

/** Chooses one agent or none. */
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
