import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { byId } from '../../client/lookup.ts';
import { routeHash } from '../../client/router.ts';
import { byLatestActivity } from '../../client/rules/chats.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';

/** Number of agents that are offered here. The sidebar has all of them. */
const OFFERED = 6;

/** The start screen of a member who can write to neither a CEO nor the reception: it offers the member's agents. */
export function AgentChoice({ agents, chats }: { agents: readonly Agent[]; chats: readonly Chat[] }) {
  const latest = chats
    .filter(({ type, projectId }) => type === 'direct' && !projectId)
    .sort(byLatestActivity)
    .slice(0, OFFERED);
  return (
    <ul className="flex flex-wrap justify-center gap-2">
      {latest.map(({ id, agentId, title }) => {
        const agent = byId(agents, agentId);
        return (
          <li key={id} className="w-56">
            <a
              href={routeHash({ section: 'chats', id })}
              className="flex items-center gap-3 rounded-card border border-line bg-raised px-3.5 py-3 transition-colors hover:border-line-strong"
            >
              <AgentAvatar agent={agent} size="lg" status={false} />
              <span className="grid min-w-0">
                <span className="truncate text-ui font-medium">{agent?.name ?? title}</span>
                <span className="truncate text-label text-text-3">{agent?.role}</span>
              </span>
            </a>
          </li>
        );
      })}
    </ul>
  );
}
