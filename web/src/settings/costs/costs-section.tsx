/*
 * Lists what this month's runs cost, from the highest agent to the lowest, under a headline sum
 * and the cost limit. If the store has a total for the whole team, the headline shows that,
 * otherwise the person's own costs. Extra rows cover the amounts that belong to no listed agent. A
 * click on an agent leaves the settings and opens that agent.
 */
import type { Agent } from '@norv/shared/records/agent';
import { formatEuro } from '../../client/format.ts';
import { navigate } from '../../client/router.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { closeSettings } from '../../shell/settings-page.ts';
import { SettingsGroup } from '../../widgets/records/settings.tsx';
import { CostLimitGroup } from './cost-limit-group.tsx';

/**
 * The time zone is fixed, so the month's name doesn't depend on the browser's. At 23:30 UTC on 31
 * January it is already February in Berlin, and the headline says so.
 */
const monthFormat = new Intl.DateTimeFormat('de-DE', {
  timeZone: 'Europe/Berlin',
  month: 'long',
  year: 'numeric',
});

/** Smaller differences come from adding fractions of cents. */
const MIN_SHOWN_EUR = 0.005;

/** The settings page about this month's costs and their limit. */
export function CostsSection() {
  const costs = useAppStore(({ app }) => app?.costs);
  // The shared empty list keeps the selector's result the same between calls. A literal `[]` would
  // be a new value each time.
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  // Undefined while the costs are not loaded or have no team total. The headline then names the
  // person's own runs and shows their sum.
  const totalEur = costs?.norvMonthEur;
  // Agents without an entry count as 0, so they still get a row and sort to the end.
  const costOf = ({ id }: Agent) => costs?.perAgent[id] ?? 0;
  // Sorts a copy, because `sort` changes its array in place and this one belongs to the store.
  const sorted = [...agents].sort((one, other) => costOf(other) - costOf(one));
  // With own costs of 10 €, agents at 6 € and 3 € and a team total of 25 €, the extra rows get 10
  // − 6 − 3 = 1 € and 25 − 10 = 15 €. Without a team total, the second row comes to 0 and is
  // filtered out.
  const ownEur = costs?.monthEur ?? 0;
  // With these rows, the list adds up to the total.
  const others = [
    {
      label: 'Gelöschte Agenten und Norvd selbst',
      eur: agents.reduce((left, agent) => left - costOf(agent), ownEur),
    },
    { label: 'Andere Menschen, auch entfernte', eur: (totalEur ?? ownEur) - ownEur },
  ].filter(({ eur }) => eur >= MIN_SHOWN_EUR);
  return (
    <>
      <div className="mb-8 rounded-card border border-line bg-raised px-4 py-3">
        <p className="text-text-3">
          {monthFormat.format(new Date())} · {totalEur === undefined ? 'deine Läufe' : 'ganzes Team'}
        </p>
        <p className="mt-1 font-mono text-[1.5rem]/8 font-semibold tabular-nums">
          {formatEuro(totalEur ?? costs?.monthEur ?? 0)}
        </p>
      </div>
      <CostLimitGroup totalEur={totalEur} />
      <SettingsGroup title="Pro Agent" description="Was deine Läufe mit jedem Agenten gekostet haben.">
        {sorted.length + others.length === 0 ? (
          <p className="text-text-3">Noch keine Agenten.</p>
        ) : (
          <ul className="divide-y divide-line overflow-hidden rounded-card border border-line bg-raised">
            {sorted.map((agent) => (
              <li key={agent.id}>
                <AgentCosts agent={agent} costEur={costOf(agent)} />
              </li>
            ))}
            {others.map(({ label, eur }) => (
              <li key={label} className="ui-row min-h-11 items-center gap-x-3 px-4 py-1.5 text-text-3">
                <span className="ui-row-text">{label}</span>
                <span className="font-mono text-label tabular-nums">{formatEuro(eur)}</span>
              </li>
            ))}
          </ul>
        )}
      </SettingsGroup>
      <p className="text-label text-pretty text-text-3">
        Gezählt wird der API-Gegenwert der Läufe (bei Abo, Codex und Grok geschätzt), nicht dein
        Abo-Kontingent.
      </p>
    </>
  );
}

function AgentCosts({ agent, costEur }: { agent: Agent; costEur: number }) {
  return (
    <button
      type="button"
      className="ui-row min-h-11 w-full items-center gap-x-3 px-4 py-1.5 text-left hover:bg-quiet"
      onClick={() => {
        closeSettings();
        navigate({ section: 'agents', id: agent.id });
      }}
    >
      <span className="ui-row-text flex items-center gap-3">
        <AgentAvatar agent={agent} size="sm" status={false} />
        <span className="min-w-0 truncate">{agent.name}</span>
      </span>
      <span className="font-mono text-label tabular-nums">{formatEuro(costEur)}</span>
    </button>
  );
}
