/*
 * Draws one skill of a proposal as a list item: badges, description, instructions that can be
 * unfolded, the agents concerned and the effects. The item names agents by id; they are resolved
 * here and then used twice, for the lines of agents and as input to `skillHints`, which words the
 * effects. The item keeps no state and decides nothing. Whether the instructions are unfolded is
 * up to the parent.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { SkillProposalItem } from '@norv/shared/records/skills';
import { byId } from '../../client/lookup.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { ExternalLinkIcon, TerminalIcon, UsersIcon } from '../../ui/icons.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { HintLine } from '../../widgets/card-parts.tsx';
import { handleInAppLink, isSafeLink } from '../../widgets/links.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { SKILL_SCOPE_LABELS, SKILL_SOURCE_LABELS, SKILL_TRUST_INFO } from '../../widgets/records/tools.tsx';
import { skillHints, skillInstructions } from './skill-texts.ts';

export interface SkillItemProps {
  item: SkillProposalItem;
  /** The card changes skills that are installed. */
  change: boolean;
  /** The skill is or would be installed for everybody. */
  forAll: boolean;
  /** Badge text of an applied skill, such as "eingerichtet". */
  doneWord: string;
  /**
   * Set by the parent and not kept here, so that the parent can allow one unfolded item at a time.
   */
  instructionsShown: boolean;
  onInstructions: (shown: boolean) => void;
}

/** One skill of a proposal, with its source, its agents and its effects. */
export function SkillItem(props: SkillItemProps) {
  const { item, change, forAll, doneWord, instructionsShown, onInstructions } = props;
  const all = useAppStore(({ app }) => app?.agents);
  // The default covers items without such a list, for example without `removeAgentIds`. Ids that
  // match no agent are dropped, so an unknown agent neither appears in a line nor counts in the
  // hints.
  const known = (ids: readonly string[] = []): Agent[] => ids.flatMap((id) => byId(all, id) ?? []);
  const agents = known(item.agentIds);
  // Decides whether the hint about a shell in everybody's tasks appears. For a skill that isn't
  // installed, `teamShell` counts only if it goes to everybody: an item from the catalog with one
  // agent in `teamShell` yields an empty list while `forAll` is false, and that agent once it is
  // true.
  const teamAgents = item.source === 'installed' || forAll ? known(item.teamShell) : [];
  const { visibility, trust, skillMd, status } = item;
  // The button for the instructions exists only if the item brings a text. Only the states
  // "applied" and "skipped" get a badge at the right edge; an undecided item shows none.
  // `item.hint` is independent of the computed hints, so it is shown for a skipped skill too,
  // although `skillHints` returns nothing for that one. The hint texts serve as React keys and
  // must therefore differ within one item.
  return (
    <li className="grid gap-1.5 py-3 first:pt-0 last:pb-0">
      <div className="flex flex-wrap items-center gap-1.5">
        <span className="mr-1 text-head font-medium wrap-anywhere">{item.name}</span>
        <SourceBadge item={item} change={change} />
        {visibility && (
          <ToneBadge tone="working" showDot={false} title="Sichtbarkeit: vorher → nachher">
            {SKILL_SCOPE_LABELS[visibility.from]} → {SKILL_SCOPE_LABELS[visibility.to]}
          </ToneBadge>
        )}
        {trust && (
          <ToneBadge tone={SKILL_TRUST_INFO[trust].tone} title={SKILL_TRUST_INFO[trust].title}>
            {SKILL_TRUST_INFO[trust].label}
          </ToneBadge>
        )}
        {status === 'applied' && (
          <ToneBadge tone="done" className="ml-auto">
            {doneWord}
          </ToneBadge>
        )}
        {status === 'skipped' && (
          <ToneBadge tone="waiting" className="ml-auto">
            übersprungen
          </ToneBadge>
        )}
      </div>
      <p title={item.description} className="line-clamp-2 text-pretty text-text-2">
        {item.description}
      </p>
      {skillMd && (
        <>
          <Button
            variant="link"
            aria-expanded={instructionsShown}
            className="justify-self-start"
            onClick={() => onInstructions(!instructionsShown)}
          >
            {instructionsShown ? 'Anleitung ausblenden' : 'Anleitung ansehen'}
          </Button>
          {instructionsShown && (
            <pre
              ref={focusableWhileScrolling}
              className="max-h-72 overflow-auto rounded-control bg-quiet px-3 py-2.5 font-mono text-label whitespace-pre-wrap wrap-anywhere"
            >
              {skillInstructions(skillMd)}
            </pre>
          )}
        </>
      )}
      <SkillAgentsLine label={change ? 'neu bei' : 'für'} agents={agents} />
      <SkillAgentsLine label="nicht mehr bei" agents={known(item.removeAgentIds)} />
      {skillHints(item, agents, teamAgents).map(({ about, text, warn }) => (
        <HintLine
          key={text}
          icon={about === 'shell' ? <TerminalIcon aria-hidden /> : <UsersIcon aria-hidden />}
          warn={warn}
        >
          {text}
        </HintLine>
      ))}
      {item.hint && <p className="text-label text-pretty text-text-3">{item.hint}</p>}
    </li>
  );
}

/** The source of a skill, as a link if its address is safe. */
function SourceBadge({ item, change }: { item: SkillProposalItem; change: boolean }) {
  const { source, link } = item;
  // Both conditions must hold before the address is used as `href`. A directory skill whose link
  // fails the check falls through to the plain badge below and is not clickable.
  if (source === 'skills-sh' && isSafeLink(link)) {
    return (
      <a
        href={link}
        target="_blank"
        rel="noreferrer"
        title="Im öffentlichen Skill-Verzeichnis ansehen"
        onClick={(event) => handleInAppLink(event, link)}
        className="ui-badge hover:text-text"
      >
        <span className="truncate">von {repositoryOf(item)}</span>
        <ExternalLinkIcon aria-hidden className="flex-none" />
      </a>
    );
  }
  // In a card that changes skills, the plain label is left out, while the link above appears in
  // both kinds of card.
  return change ? null : <Badge>{SKILL_SOURCE_LABELS[source]}</Badge>;
}

/** The repository of a skill from the directory, as "owner/repo". It shows whose instructions they are. */
function repositoryOf({ ref }: SkillProposalItem): string {
  // Keeps the first two parts of the path: "owner/repo/skill" becomes "owner/repo". A ref with
  // fewer parts comes back unchanged.
  return ref.split('/').slice(0, 2).join('/');
}

/** A line such as "für Paula, Emil" with the agents' avatars. */
function SkillAgentsLine({ label, agents }: { label: string; agents: readonly Agent[] }) {
  // Without this, an empty list would leave a lone label such as "nicht mehr bei". Callers can
  // thus pass any list without checking it first.
  if (agents.length === 0) return null;
  return (
    <p className="flex flex-wrap items-center gap-x-2.5 gap-y-1 text-label text-text-3">
      {label}
      {agents.map((agent) => (
        <span key={agent.id} className="flex items-center gap-1 text-text-2">
          <AgentAvatar agent={agent} size="xs" status={false} />
          {agent.name}
        </span>
      ))}
    </p>
  );
}
