import type { Timestamp } from './timestamp.ts';

const SKILL_SOURCES = ['catalog', 'claude_folder', 'git', 'custom'] as const;
export type SkillSource = (typeof SKILL_SOURCES)[number];

/** The riskiest content that a skill contains: only text, further files, or scripts. */
const SKILL_TRUSTS = ['markdown_only', 'files', 'scripts'] as const;
export type SkillTrust = (typeof SKILL_TRUSTS)[number];

/** Who can use a skill. "private" means only the tasks of its person, and "team" all people and rounds. */
export const SKILL_VISIBILITIES = ['private', 'team'] as const;
export type SkillVisibility = (typeof SKILL_VISIBILITIES)[number];

export interface SkillFile {
  /** The path relative to the skill's folder. */
  path: string;
  content: string;
  /** "base64" for content that isn't text. */
  encoding: 'utf8' | 'base64';
  executable?: boolean;
}

export interface Skill {
  id: string;
  /** The person to whom the skill belongs. Null means that everybody can use it. */
  userId?: string | null;
  slug: string;
  name: string;
  description: string;
  category: string | null;
  sourceType: SkillSource;
  /** The catalogue slug, the folder, or the repository address with the sub-folder. */
  sourceLocation: string | null;
  trust: SkillTrust;
  /** The number of the current version. This field and `files` are 0 if there is none. */
  revision: number;
  files: number;
  /** The agents that use it. */
  agents: string[];
  /** Whether a skill of the catalogue or of a repository was changed here. The catalogue no longer updates it then. */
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
  /** Whether the skill is part of the daemon and installed for everybody. */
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
  /** The installed skill from this source, or null. */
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
  /** Whether the skill is already installed. */
  exists: boolean;
  /** The reason why it can't be imported, or null. */
  error: string | null;
}

/** One skill on the card "Skills einrichten". */
export interface SkillProposalItem {
  /** The source of the skill. A "draft" was written by an agent, based on its successful tasks. */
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
  /** The commit in the directory at the time of the proposal. A different one isn't installed without asking. */
  commit?: string | null;
  /** The agents it is assigned to. */
  agentIds: string[];
  /** Only for installed skills: the agents that lose the skill. `visibility` changes who can use it. */
  removeAgentIds?: string[];
  visibility?: { from: SkillVisibility; to: SkillVisibility };
  /** Whether the skill gives one of the agents a shell in its computer. */
  givesShell?: boolean;
  /** Agents that get a shell for the first time in another person's or a round's tasks. */
  teamShell?: string[];
  status?: 'open' | 'applied' | 'skipped';
  /** The id of the installed skill. */
  skillId?: string;
  hint?: string;
}

/** The skills of a git repository. `token` identifies the clone from which they can be imported. */
export interface GitCheck {
  token: string;
  finds: FoundSkill[];
  url: string;
  commit: string;
  branch: string | null;
  /** The paths of the skills to which the entered address refers. */
  preselection: string[];
}
