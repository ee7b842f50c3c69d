import type { SettingField } from '@norv/shared/records/agent';
import type { AccessScope, Connection } from '@norv/shared/records/apps';
import type {
  Skill,
  SkillProposalItem,
  SkillSource,
  SkillTrust,
  SkillVisibility,
} from '@norv/shared/records/skills';
import { theAgent } from '@norv/shared/text';
import { SKILLS_SH_NAME } from '@norv/shared/tools/skills-directory';
import type { ReactNode } from 'react';
import type { Tone } from '../../ui/display/badge.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { LockIcon, UsersIcon } from '../../ui/icons.ts';
import { agentNames } from '../format.ts';

/** The labels for what a skill contains, such as scripts. */
export const SKILL_TRUST_INFO: Record<SkillTrust, { label: string; tone: Tone; title: string }> = {
  markdown_only: { label: 'nur Text', tone: 'neutral', title: 'Nur Anleitung (Markdown)' },
  files: { label: 'mit Dateien', tone: 'neutral', title: 'Anleitung plus Vorlagen/Referenzen' },
  scripts: {
    label: 'mit Skripten',
    tone: 'waiting',
    title: 'Enthält Skripte — sie laufen im Computer des Agenten',
  },
};

/** The labels for the origin of an installed skill. */
export const SKILL_SOURCE_TYPE_LABELS: Record<SkillSource, string> = {
  catalog: 'Katalog',
  claude_folder: 'Claude',
  git: 'Git',
  custom: 'Eigener',
};

/** The labels for the origin of a proposed skill. */
export const SKILL_SOURCE_LABELS: Record<SkillProposalItem['source'], string> = {
  catalog: 'Katalog',
  'skills-sh': SKILLS_SH_NAME,
  installed: 'schon installiert',
  draft: 'aus deinen Aufträgen',
};

export const SKILL_SCOPE_LABELS: Record<SkillVisibility, string> = {
  private: 'privat',
  team: 'für das Team',
};

/** Says where skills work, beside their switches and on their pages. */
export const SKILL_PLACE =
  'Wirkt in Aufträgen im Hintergrund, nicht im Chat. In Runden wirken nur Skills für das ganze Team.';

/** The tooltip of controls that a member can't use on a team-wide skill. */
export const TEAM_SKILL_LOCKED = 'Teamweiter Skill — ändert der Besitzer.';

export const APP_ACCESS_LABELS: Record<AccessScope, string> = {
  read: 'Nur lesen',
  all: 'Lesen & schreiben',
};

/** Settings that contain whole texts. Their changes are shown as a diff. */
export const AGENT_FILE_FIELDS: readonly SettingField[] = ['instructions', 'memory', 'briefing'];

export interface ToolsSectionProps {
  title: ReactNode;
  /** Controls at the right end of the header. */
  trailing?: ReactNode;
  children: ReactNode;
}

export function ToolsSection({ title, trailing, children }: ToolsSectionProps) {
  return (
    <section className="mb-8">
      <header className="mb-3 flex min-h-8 flex-wrap items-center gap-2">
        <h2 className="mr-auto text-head font-semibold">{title}</h2>
        {trailing}
      </header>
      {children}
    </section>
  );
}

/** The introduction of a tab. */
export function ToolsIntro({ children }: { children: ReactNode }) {
  return <p className="mb-6 max-w-2xl text-pretty text-ui text-text-3">{children}</p>;
}

/** A note in place of an empty list. */
export function DashedNote({ children }: { children: ReactNode }) {
  return (
    <div className="rounded-card border border-dashed border-line-strong px-4 py-6 text-center text-ui text-pretty text-text-3">
      {children}
    </div>
  );
}

/** Shows who can see a skill. Older daemons don't send that. */
export function SkillScopeBadge({ skill }: { skill: Pick<Skill, 'userId'> }) {
  if (skill.userId === undefined) return null;
  if (skill.userId === null) {
    return (
      <Badge title="Alle Menschen im Team sehen und nutzen ihn">
        <UsersIcon aria-hidden />
        Für das Team
      </Badge>
    );
  }
  return (
    <Badge title="Nur für dich — die anderen Menschen im Team sehen ihn nicht">
      <LockIcon aria-hidden />
      Privat
    </Badge>
  );
}

export interface SignInTarget {
  connectionId: string;
  name: string;
  account: string | null;
}

/** Converts a connection into an option of a sign-in choice. */
export function signInTarget({ id, name, oauth }: Connection): SignInTarget {
  return { connectionId: id, name, account: oauth?.account ?? null };
}

/** Returns the note that a skill with scripts gives agents a shell in their computer, if they had no skill before. */
export function skillShellNote(agents: readonly { name: string }[], applied: boolean): string {
  const [first, ...others] = agents;
  if (first && others.length === 0) {
    return `${theAgent(first.name, 'start')} ${applied ? 'hat damit jetzt' : 'bekommt damit'} eine Shell im eigenen Computer`;
  }
  const names = agentNames(agents);
  return applied
    ? `Wer von ${names} noch keinen Skill hatte, hat damit jetzt eine Shell in seinem Computer`
    : `Wer von ${names} noch keinen Skill hat, bekommt damit eine Shell in seinem Computer`;
}
