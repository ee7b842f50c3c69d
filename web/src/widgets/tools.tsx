import type { SettingField } from '@norv/shared/records/agent';
import type { AccessScope, Connection } from '@norv/shared/records/apps';
import type {
  Skill,
  SkillProposalItem,
  SkillSource,
  SkillTrust,
  SkillVisibility,
} from '@norv/shared/records/skills';
import { SKILLS_SH_NAME } from '@norv/shared/skills-directory';
import type { ReactNode } from 'react';
import { Badge } from '../ui/badge.tsx';
import { LockIcon, UsersIcon } from '../ui/icons.ts';
import { joinNames } from './format.ts';
import type { Tone } from './status.tsx';

/** What a skill contains. */
export const SKILL_TRUST_INFO: Record<SkillTrust, { label: string; tone: Tone; title: string }> = {
  markdown_only: { label: 'nur Text', tone: 'neutral', title: 'Nur Anleitung (Markdown)' },
  files: { label: 'mit Dateien', tone: 'neutral', title: 'Anleitung plus Vorlagen/Referenzen' },
  scripts: {
    label: 'mit Skripten',
    tone: 'waiting',
    title: 'Enthält Skripte — sie laufen im Computer des Agenten',
  },
};

/** Where a skill of the library came from. */
export const SKILL_SOURCE_TYPE_LABELS: Record<SkillSource, string> = {
  catalog: 'Katalog',
  claude_folder: 'Claude',
  git: 'Git',
  custom: 'Eigener',
};

/** Where a proposed skill comes from. */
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

/** Stands at the controls that a member can't use on a team-wide skill. */
export const TEAM_SKILL_LOCKED = 'Teamweiter Skill — ändert der Besitzer.';

export const APP_ACCESS_LABELS: Record<AccessScope, string> = {
  read: 'Nur lesen',
  all: 'Lesen & schreiben',
};

/** Settings that are whole texts: their changes are shown line by line. */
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

/** What a tab is for. */
export function ToolsIntro({ children }: { children: ReactNode }) {
  return <p className="mb-6 max-w-2xl text-pretty text-ui text-text-3">{children}</p>;
}

/** Stands in place of an empty list. */
export function DashedNote({ children }: { children: ReactNode }) {
  return (
    <div className="rounded-card border border-dashed border-line-strong px-4 py-6 text-center text-ui text-pretty text-text-3">
      {children}
    </div>
  );
}

/** Who sees a skill. Earlier daemons don't say. */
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

/** A connection as one of several to choose from. */
export function signInTarget({ id, name, oauth }: Connection): SignInTarget {
  return { connectionId: id, name, account: oauth?.account ?? null };
}

/** That agents without any skill get a shell in their computer by one with scripts. */
export function skillShellNote(agents: readonly { name: string }[], applied: boolean): string {
  const names = joinNames(agents);
  if (agents.length === 1) {
    return `${names} ${applied ? 'hat damit jetzt' : 'bekommt damit'} eine Shell in seinem Computer`;
  }
  return applied
    ? `Wer von ${names} noch keinen Skill hatte, hat damit jetzt eine Shell in seinem Computer`
    : `Wer von ${names} noch keinen Skill hat, bekommt damit eine Shell in seinem Computer`;
}
