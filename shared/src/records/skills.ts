import type { Timestamp } from './timestamp.ts';

export const SKILL_SOURCES = ['catalog', 'claude_folder', 'git', 'custom'] as const;
export type SkillSource = (typeof SKILL_SOURCES)[number];

/** The riskiest content of a skill: only text, further files, or scripts. */
export const SKILL_TRUSTS = ['markdown_only', 'files', 'scripts'] as const;
export type SkillTrust = (typeof SKILL_TRUSTS)[number];

/** "private": only in the tasks of its person; "team": for all people and all rounds. */
export const SKILL_VISIBILITIES = ['private', 'team'] as const;
export type SkillVisibility = (typeof SKILL_VISIBILITIES)[number];

export interface SkillFile {
  /** Relative within the skill. */
  path: string;
  content: string;
  /** "base64" for content that isn't text. */
  encoding: 'utf8' | 'base64';
  executable?: boolean;
}

export interface Skill {
  id: string;
  /** Null is for everybody. */
  userId?: string | null;
  slug: string;
  name: string;
  description: string;
  category: string | null;
  sourceType: SkillSource;
  /** The catalogue slug, the folder, or the repository address with the sub-folder. */
  sourceLocation: string | null;
  trust: SkillTrust;
  /** Of the current version; 0 when there is none, as for `files`. */
  revision: number;
  files: number;
  /** The agents that use it. */
  agents: string[];
  /** A changed catalogue skill, which the catalogue no longer updates. */
  locallyModified: boolean;
  created: Timestamp;
  updated: Timestamp;
  /** Only for git: the pinned commit. */
  sourceRef: string | null;
  sourceBranch: string | null;
  sourceLink: string | null;
  /** A newer commit, found by the last check. */
  updateCommit: string | null;
  updateChecked: Timestamp | null;
}

export interface SkillVersion {
  id: string;
  revision: number;
  note: string | null;
  /** "catalog", "human" or another writer. */
  author: string;
  created: Timestamp;
  files: SkillFile[];
}

export interface CatalogSkill {
  slug: string;
  name: string;
  description: string;
  category: string | null;
  /** Ships with the daemon and is installed for everybody. */
  bundled: boolean;
  installed: boolean;
}

/** A hit of the public skills directory. */
export interface SkillsShHit {
  /** "owner/repo/skill" */
  id: string;
  skill: string;
  name: string;
  /** "owner/repo" */
  source: string;
  installs: number;
  /** The library skill that already comes from there. */
  skillId: string | null;
  link: string;
}

/** A skill found in a folder or repository that is being imported. */
export interface FoundSkill {
  path: string;
  slug: string;
  name: string;
  description: string;
  files: number;
  trust: SkillTrust;
  /** Already in the library. */
  exists: boolean;
  /** Why it can't be imported. */
  error: string | null;
}

/** One skill on the card "Skills einrichten". */
export interface SkillProposalItem {
  /** "draft" was written by an agent from its successful tasks. */
  source: 'catalog' | 'skills-sh' | 'installed' | 'draft';
  /** The catalogue slug, the directory id, the installed skill's id, or the draft's topic. */
  ref: string;
  /** Only for drafts: the skill file, and the tasks it came from. */
  skillMd?: string;
  fromTasks?: string[];
  name: string;
  description: string;
  trust?: SkillTrust;
  link?: string | null;
  /** The directory's commit when proposed; another one isn't installed silently. */
  commit?: string | null;
  /** The agents it is assigned to. */
  agentIds: string[];
  /** Only for installed ones: the agents it is taken from, and who shall see it. */
  removeAgentIds?: string[];
  visibility?: { from: SkillVisibility; to: SkillVisibility };
  /** One of the agents gets a shell in its computer with it. */
  givesShell?: boolean;
  /** Agents that get a shell for the first time in another person's or a round's tasks. */
  teamShell?: string[];
  status?: 'open' | 'applied' | 'skipped';
  /** The skill that resulted. */
  skillId?: string;
  hint?: string;
}

/** The skills of a repository. `token` names the clone from which an import takes them. */
export interface GitSkills {
  token: string;
  finds: FoundSkill[];
  url: string;
  commit: string;
  branch: string | null;
  /** Paths that the address already names. */
  preselection: string[];
}
