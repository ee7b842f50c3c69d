import type { CardOf } from '@norv/shared/records/cards';
import type { SkillProposalItem } from '@norv/shared/records/skills';
import { agentNames } from '../../widgets/format.ts';
import { skillShellNote } from '../../widgets/records/tools.tsx';

/** The card's heading. */
export function skillsHeading({ items, change }: CardOf<'skill-proposal'>): string {
  if (isOwnSkill(items)) return 'Eigener Skill';
  return change ? 'Skills ändern' : 'Skills einrichten';
}

/** The note at the end of the card, which applies to all of its skills. */
export function skillsNote({ items, change }: CardOf<'skill-proposal'>): string {
  if (isOwnSkill(items)) {
    return 'Nur Text, keine Skripte. Danach bei den Skills jederzeit änder- oder löschbar.';
  }
  return change
    ? 'Gilt ab dem nächsten Auftrag — laufende Aufträge behalten ihren Stand.'
    : 'Skills sind Anleitungen von außen — Agenten nutzen sie in Aufträgen.';
}

/** Whether accepting the card would install the skill. Only then can it be installed for everybody. */
export function isInstallable({ source, status }: SkillProposalItem): boolean {
  return source !== 'installed' && source !== 'draft' && status !== 'applied';
}

/** The instructions without their YAML front matter. */
export function skillInstructions(skillMd: string): string {
  return skillMd.replace(/^---[\s\S]*?---\s*/, '');
}

interface Named {
  name: string;
}

export interface SkillHint {
  about: 'people' | 'shell';
  text: string;
  /** Whether the person should know this before accepting. */
  warn: boolean;
}

/**
 * Effects of a skill on other people and on the agents' computers. `teamAgents` are agents that get a shell in other
 * people's tasks, too.
 */
export function skillHints(
  item: SkillProposalItem,
  agents: readonly Named[],
  teamAgents: readonly Named[],
): SkillHint[] {
  if (item.status === 'skipped') return [];
  const applied = item.status === 'applied';
  const warn = !applied;
  const hints: SkillHint[] = [];
  if (item.visibility?.to === 'team') {
    hints.push({ about: 'people', text: 'Alle Menschen im Team sehen und nutzen ihn.', warn: false });
  }
  if (teamAgents.length > 0) {
    const gets = applied ? 'hat damit jetzt' : 'bekommt damit';
    hints.push({
      about: 'shell',
      text: `In den Aufträgen aller Menschen und Runden bei ${agentNames(teamAgents)} — wer dort noch keinen Skill hatte, ${gets} eine Shell in seinem Computer.`,
      warn,
    });
  }
  if (item.visibility?.to === 'private') {
    const loses = applied ? 'haben ihn nicht mehr.' : 'verlieren ihn ab dem nächsten Auftrag.';
    hints.push({ about: 'people', text: `Die anderen Menschen und alle Runden ${loses}`, warn });
  }
  if (item.givesShell) hints.push({ about: 'shell', text: skillShellNote(agents, applied), warn });
  return hints;
}

function isOwnSkill(items: readonly SkillProposalItem[]): boolean {
  return items.length > 0 && items.every(({ source }) => source === 'draft');
}
