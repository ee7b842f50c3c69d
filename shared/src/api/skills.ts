import type { AccessScope, AgentTools } from '../records/apps.ts';
import type {
  CatalogSkill,
  FoundSkill,
  GitCheck,
  Skill,
  SkillFile,
  SkillsShHit,
  SkillVersion,
} from '../records/skills.ts';
import type { Done } from './answers.ts';

/** The library of skills, and the apps and skills of each agent. */
export interface SkillRoutes {
  'GET /api/skills': { answer: { library: Skill[]; catalog: CatalogSkill[] } };
  /** Creates a private skill. The folder name `slug` defaults to one that is derived from the skill's name. */
  'POST /api/skills': { body: { skillMd: string; slug?: string }; answer: Skill };
  /** Searches the public skills directory. */
  'GET /api/skills/search': { query: { q: string }; answer: SkillsShHit[] };
  /** Installs a skill of the catalogue. */
  'POST /api/skills/catalog/:slug': { answer: Skill };

  /** The assistant's skills on the daemon's machine. Only for the owner. */
  'GET /api/skills/import/claude': { answer: { folder: string; finds: FoundSkill[] } };
  'POST /api/skills/import/claude': { body: { paths: string[] }; answer: Skill[] };
  /** `ref` is a branch or a tag. */
  'POST /api/skills/import/git/check': { body: { url: string; ref?: string | null }; answer: GitCheck };
  /** `token` comes from the check. */
  'POST /api/skills/import/git': { body: { token: string; paths: string[] }; answer: Skill[] };
  /** Imports a hit of the public skills directory. */
  'POST /api/skills/import/skills-sh': { body: { id: string }; answer: Skill[] };

  'GET /api/skills/:id': { answer: SkillDetails };
  'GET /api/skills/:id/versions/:vid': { answer: SkillVersion };
  'PUT /api/skills/:id': { body: SkillChanges; answer: Skill };
  'PUT /api/skills/:id/shared': { body: { shared: boolean }; answer: Skill };
  /** Adds a version with the files of an earlier one. */
  'POST /api/skills/:id/restore': { body: { versionId: string }; answer: Skill };
  'POST /api/skills/:id/check-update': { answer: SkillUpdateCheck };
  'POST /api/skills/:id/update': { answer: Skill };
  'DELETE /api/skills/:id': { answer: Done };

  'GET /api/agents/:id/tools': { answer: AgentTools };
  /** Sets the agent's access to the connection `vid`. Null removes it. */
  'PUT /api/agents/:id/apps/:vid': { body: { scope: AccessScope | null }; answer: AgentTools };
  /** Without `versionId`, the agent uses the skill's current version. */
  'PUT /api/agents/:id/skills/:sid': {
    body: { active: boolean; versionId?: string | null };
    answer: AgentTools;
  };
}

export interface SkillDetails {
  skill: Skill;
  current: SkillVersion | null;
  /** The newest first. */
  versions: Omit<SkillVersion, 'files'>[];
}

/** The content of a new version. `files` replaces all files, and `skillMd` only the instructions. */
export interface SkillChanges {
  skillMd?: string;
  files?: SkillFile[];
  note?: string;
  /** The revision on which the change is based. The answer is 412 if there is a newer one. */
  revision?: number;
}

/** Whether a skill from a git repository is up to date. */
export interface SkillUpdateCheck {
  current: boolean;
  /** The installed commit. */
  commit: string | null;
  /** The newer commit, if there is one. */
  new: string | null;
}
