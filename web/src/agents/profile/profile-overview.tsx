/*
 * Lays out an agent's settings page and decides which parts appear; the settings themselves are
 * handled in the cards, most of which receive nothing but the agent. Three conditions shape the
 * page: open proposals add a notice at the top, visible costs add the monthly spending, and the
 * CEO agent has no card for deletion. The figures for spending and proposals are handed in by the
 * parent, so nothing is loaded here.
 */
import type { Agent } from '@norv/shared/records/agent';
import { isCeo } from '@norv/shared/team/people';
import { theAgent } from '@norv/shared/text';
import { formatEuro } from '../../client/format.ts';
import { useCostsVisible } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ArrowRightIcon, SparklesIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { AgentHarnessPicker } from '../../widgets/harness/agent-harness-picker.tsx';
import { SectionCard } from '../../widgets/page.tsx';
import { AgentVoicePicker } from '../../widgets/voices/agent-voice-picker.tsx';
import { ComputerPanel } from '../computers/computer-panel.tsx';
import { OwnComputerPanel } from '../own/own-computer-panel.tsx';
import { CardSizeCard } from './cards/card-size-card.tsx';
import { CeoReadsCard } from './cards/ceo-reads-card.tsx';
import { ConnectorsCard } from './cards/connectors-card.tsx';
import { DeleteAgentCard } from './cards/delete-card.tsx';
import { HeartbeatCard } from './cards/heartbeat-card.tsx';
import { PageReviewCard } from './cards/page-review-card.tsx';
import { PrivacyCard } from './cards/privacy-card.tsx';
import { RecentTasksCard } from './cards/recent-tasks-card.tsx';
import { RoutinesCard } from './cards/routines-card.tsx';
import { SettingsCard } from './cards/settings-card.tsx';
import { StandingGrantsCard } from './cards/standing-grants-card.tsx';
import { TrustLevelCard } from './cards/trust-level-card.tsx';

export interface ProfileOverviewProps {
  agent: Agent;
  /**
   * Spending of the current month in euros. It is shown only to people who may see costs; for
   * others the number goes unused.
   */
  monthEur: number;
  /** Number of the agent's open proposals for its memory or settings. */
  suggestions: number;
  /**
   * Opens the memory, where the proposals can be answered. Both the notice and the privacy card
   * lead there.
   */
  showMemory: () => void;
}

/** The agent's settings, with one card per subject. Each card loads and saves its own data. */
export function ProfileOverview(props: ProfileOverviewProps) {
  const { agent, monthEur, suggestions, showMemory } = props;
  // Decides about the spending card and the layout around it: with costs, the trust level shares a
  // row of two columns on wider screens; without them it takes the full width, so no empty column
  // remains.
  const hasCosts = useCostsVisible();
  // The notice is left out at 0 proposals. Its title needs two forms in German: 1 gives "einen
  // Vorschlag", while 3 gives "3 Vorschläge". The check with isCeo at the end goes by the agent's
  // id, so renaming the agent doesn't make the card for deletion appear.
  return (
    <div className="grid gap-5">
      {suggestions > 0 && (
        <Alert
          tone="waiting"
          icon={<SparklesIcon aria-hidden />}
          title={`${theAgent(agent.name, 'start')} hat ${suggestions === 1 ? 'einen Vorschlag' : `${suggestions} Vorschläge`}`}
          action={
            <Button size="sm" onClick={showMemory}>
              Ansehen
              <ArrowRightIcon aria-hidden />
            </Button>
          }
        >
          fürs Gedächtnis oder die Einstellungen.
        </Alert>
      )}
      <div className={hasCosts ? 'grid gap-5 md:grid-cols-2' : 'grid'}>
        <TrustLevelCard agent={agent} />
        {hasCosts && (
          <SectionCard
            title="Verbrauch diesen Monat"
            description="Zählt zur Kostengrenze (Einstellungen › Kosten) — ein eigenes Budget hat der Agent nicht."
          >
            <p className="font-mono text-hero tabular-nums">{formatEuro(monthEur)}</p>
          </SectionCard>
        )}
      </div>
      <AgentHarnessPicker agent={agent} />
      <CardSizeCard agent={agent} />
      <CeoReadsCard agent={agent} />
      <PageReviewCard agent={agent} />
      <PrivacyCard agent={agent} showMemory={showMemory} />
      <AgentVoicePicker agent={agent} />
      <OwnComputerPanel agent={agent} />
      <StandingGrantsCard agent={agent} />
      <SettingsCard agent={agent} />
      <HeartbeatCard agent={agent} />
      <RoutinesCard agent={agent} />
      <ComputerPanel agent={agent} />
      <ConnectorsCard agent={agent} />
      <RecentTasksCard agent={agent} />
      {!isCeo(agent.id) && <DeleteAgentCard agent={agent} />}
    </div>
  );
}
