import type { Harness } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type {
  CatalogSkill,
  FoundSkill,
  GitSkills,
  Skill,
  SkillsShHit,
  SkillVersion,
} from '@norv/shared/records/skills';
import { missing, notFound } from './missing.ts';

/** Instructions with files that agents load when a job calls for them. A person sees their own and the team's. */
export interface Skills {
  /** Brings the skills that come with the daemon up to date; returns how many. */
  init(): { added: number; updated: number };

  library(userId: string): Skill[];
  catalog(userId: string): CatalogSkill[];
  /** Whose it is: null is the team's, undefined is a skill that isn't there. */
  ownerOf(skillId: string): string | null | undefined;
  detail(skillId: string): {
    skill: Skill;
    current: SkillVersion | null;
    versions: Omit<SkillVersion, 'files'>[];
  };
  version(skillId: string, versionId: string): SkillVersion;

  create(values: { skillMd: string; slug?: unknown }, userId: string): Skill;
  save(
    skillId: string,
    content: { skillMd?: unknown; files?: unknown; note?: unknown },
    author?: string,
  ): Skill;
  restore(skillId: string, versionId: string): Skill;
  delete(skillId: string): void;
  install(slug: string, userId: string): Skill;
  setShared(skillId: string, shared: boolean, userId: string): Skill;

  /** Skills of the Claude command line on the daemon's machine. */
  claudeFinds(): { folder: string; finds: FoundSkill[] };
  claudeImport(paths: string[], userId: string): Skill[];
  /** Clones a repository and lists what is in it; `token` stands for the clone. */
  checkGit(url: string, ref: string | null, userId: string): Promise<GitSkills>;
  gitImport(token: string, paths: string[], userId: string): Skill[];
  skillsShImport(id: string, userId: string): Promise<Skill[]>;
  checkUpdate(skillId: string): Promise<{ current: boolean; commit: string; new: string | null }>;
  update(skillId: string): Promise<Skill>;

  agentSkills(
    agentId: string,
    userId: string,
  ): { skillId: string; active: boolean; versionId: string | null }[];
  /** "shell": the agent would get its first shell for this person, which only the owner allows. */
  assignAllowed(skillId: string, userId: string, agentId?: string): 'ok' | 'hidden' | 'team' | 'shell';
  setAgent(agentId: string, skillId: string, active: boolean, versionId?: string | null): void;

  /** Writes the agent's skills into a run folder in the harness's layout; returns the names written. */
  materialize(
    agentId: string,
    runDir: string,
    harness: Harness,
    userId: string,
    options: { anchor: string; trash: string; notice(text: string): void },
  ): string[];
  /** The prompt lines (name and call) of the agent's skills that the person may use. */
  pluginCalls(agentId: string, userId: string): string[];
}

/** A `SKILL.md` with only the front matter keys that the daemon keeps. Null, so that no file counts as safe yet. */
export function safeSkillMd(_text: string): string | null {
  return null;
}

/** The public directory of skills. */
export interface SkillsSh {
  search(query: string, library: Skill[]): Promise<SkillsShHit[]>;
}

/** The CEO proposes skills, and a person decides. */
export interface SkillProposals {
  decide(
    messageId: string,
    decision: { decision: 'apply' | 'reject'; shared?: boolean },
    userId: string,
  ): Promise<Message>;
}

export const noSkills = (): Skills => ({
  init: () => ({ added: 0, updated: 0 }),

  library: () => [],
  catalog: () => [],
  ownerOf: () => undefined,
  detail: () => notFound(NO_SKILL),
  version: () => notFound('Version nicht gefunden'),

  create: () => missing('Skills'),
  save: () => notFound(NO_SKILL),
  restore: () => notFound(NO_SKILL),
  delete: () => notFound(NO_SKILL),
  install: () => missing('Skills'),
  setShared: () => notFound(NO_SKILL),

  claudeFinds: () => missing('Skills'),
  claudeImport: () => missing('Skills'),
  checkGit: async () => missing('Skills'),
  gitImport: () => missing('Skills'),
  skillsShImport: async () => missing('Skills'),
  checkUpdate: async () => notFound(NO_SKILL),
  update: async () => notFound(NO_SKILL),

  agentSkills: () => [],
  assignAllowed: () => 'hidden',
  setAgent: () => notFound(NO_SKILL),

  materialize: () => [],
  pluginCalls: () => [],
});

export const noSkillsSh = (): SkillsSh => ({
  search: async () => missing('Skills'),
});

export const noSkillProposals = (): SkillProposals => ({
  decide: async () => notFound('Kein Skill-Vorschlag gefunden'),
});

const NO_SKILL = 'Skill nicht gefunden';
