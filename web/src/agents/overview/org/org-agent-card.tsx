/*
 * Draws one agent as a button and reports a click through a callback. It holds no state of its
 * own: the chart passes in the agent, its project names and its rank.
 */
import type { Agent } from '@norv/shared/records/agent';
import { ofAgent } from '@norv/shared/text';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { cx } from '../../../ui/cx.ts';
import { CrownIcon } from '../../../ui/icons.ts';

/**
 * Without `kind` the card is the narrowest one and has no crown. Only `lead` shows the crown,
 * while `top` gets the widest card and the large avatar.
 */
export interface OrgAgentCardProps {
  agent: Agent;
  /** The projects that the agent leads. */
  projectNames: readonly string[];
  /** The CEO, or the lead of a department. */
  kind?: 'top' | 'lead' | undefined;
  /**
   * Receives the id of the clicked agent, so the chart can hand the same callback to all cards.
   */
  onOpen: (agentId: string) => void;
}

/** One agent of the chart. A click opens its profile. */
export function OrgAgentCard({ agent, projectNames, kind, onOpen }: OrgAgentCardProps) {
  const { id, name, role } = agent;
  // The card names one project and counts the others: three names A, B and C give "Projekt: A +2",
  // with the full list in the tooltip. Without projects `firstProject` is undefined and the line
  // is left out.
  const [firstProject, ...others] = projectNames;
  return (
    <button
      type="button"
      title={`Profil ${ofAgent(name)}`}
      onClick={() => onOpen(id)}
      className={cx(
        'flex items-center gap-2.5 rounded-card border bg-raised p-2.5 text-left text-ui hover:bg-quiet',
        kind === 'top' && 'w-64 border-line-strong p-3',
        kind === 'lead' && 'w-52 border-text-3',
        !kind && 'w-44 border-line',
      )}
    >
      <AgentAvatar agent={agent} size={kind === 'top' ? 'lg' : 'default'} />
      <span className="grid min-w-0 flex-1">
        <span className="flex items-center gap-1.5">
          <span className="truncate font-semibold">{name}</span>
          {kind === 'lead' && (
            <CrownIcon role="img" aria-label="Leitung" className="size-3.5 flex-none text-text-3" />
          )}
        </span>
        <span className="truncate text-label text-text-3">{role}</span>
        {firstProject && (
          <span title={projectNames.join(', ')} className="truncate text-label text-text-2">
            Projekt: {firstProject}
            {others.length > 0 && ` +${others.length}`}
          </span>
        )}
      </span>
    </button>
  );
}
