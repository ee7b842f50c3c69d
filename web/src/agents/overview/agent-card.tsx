/*
 * Renders one agent as a single link to its profile, with avatar, name, trust level, status, role
 * and this month's costs. It keeps no state and sends no requests; the agent and the amount both
 * come from the parent.
 */
import type { Agent } from '@norv/shared/records/agent';
import { formatEuro } from '../../client/format.ts';
import { routeHash } from '../../client/router.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { TriangleAlertIcon } from '../../ui/icons.ts';
import { CostsOnly, MonoNumber } from '../../widgets/page.tsx';
import { trustLevelName } from '../../widgets/records/approvals.ts';
import { AgentStatusText } from '../../widgets/records/status.tsx';

export interface AgentCardProps {
  /**
   * Only formatted here, so the parent must supply the sum in euros.
   */
  agent: Agent;
  /** The agent's costs of this month. */
  monthEur: number;
}

/** The card of an agent in the list, which opens its profile. */
export function AgentCard({ agent, monthEur }: AgentCardProps) {
  // `configError` doubles as switch and text: when it is set, a warning icon appears, with the
  // message as its tooltip and in its accessible label.
  const { id, name, role, level, configError } = agent;
  // The whole card is an `<a>`, so its contents must not include further links or buttons. The
  // upper part grows to fill the height, which keeps the cost row at the bottom when neighbouring
  // cards are taller.
  return (
    <a
      href={routeHash({ section: 'agents', id })}
      className="flex h-full flex-col rounded-card border border-line bg-raised text-ui transition-colors hover:border-line-strong hover:bg-quiet"
    >
      <span className="flex flex-1 items-start gap-3 p-4">
        <AgentAvatar agent={agent} size="lg" />
        <span className="grid min-w-0 flex-1 gap-0.5">
          <span className="ui-row items-center gap-x-2">
            <span className="ui-row-text truncate text-head font-semibold">{name}</span>
            {configError && (
              <span role="img" aria-label={`Konfiguration fehlerhaft: ${configError}`} title={configError}>
                <TriangleAlertIcon aria-hidden className="text-blocked" />
              </span>
            )}
            <Badge outline title={trustLevelName(level)}>
              {level}
            </Badge>
          </span>
          <span className="text-label text-text-3">
            <AgentStatusText agent={agent} />
          </span>
          <span className="mt-1 line-clamp-2 text-pretty wrap-anywhere text-text-2">{role}</span>
        </span>
      </span>
      <CostsOnly>
        <span className="flex items-center justify-between border-t border-line px-4 py-2 text-label text-text-3">
          Diesen Monat
          <MonoNumber>{formatEuro(monthEur)}</MonoNumber>
        </span>
      </CostsOnly>
    </a>
  );
}
