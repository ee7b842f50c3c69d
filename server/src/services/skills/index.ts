/**
 * Skills: instructions with files that agents load in their tasks.
 *
 * A person writes a skill, installs it from the catalogue, or imports it from a folder, a git repository or the public
 * directory (`sources/`, `git/`). Every change adds a version. A skill belongs to one person or to the whole team, and
 * is assigned to agents, optionally pinned to a version (`assign.ts`). Before each run of a task, `run-folder.ts` writes
 * the agent's skills into the run folder. The CEO proposes skills on cards (`proposals/`).
 *
 * The operations expect that the caller has checked whether the person may see or change the skill. They refuse a
 * request with `HttpError` and then store nothing.
 *
 * Keep in mind:
 * - A version may hold 10 MiB, so read its files only for one skill and never for a list (`rows.ts`).
 * - The Claude command line would grant the tools and run the hooks that a `SKILL.md` asks for: the harness may read
 *   only the output of `safeSkillMd`, and a task refuses a skill whose file differs from that.
 * - A member's git connects only to public addresses that were checked, and each clone serves one import.
 * - A directory skill is installed from the commit that its card showed, or not at all.
 * - Tests clone from `test/fakes/services/skill-repositories.ts` and search `test/fakes/services/skills-directory.ts`.
 */

import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SkillUpdateCheck } from '@norv/shared/api/skills';
import type { Harness } from '@norv/shared/records/agent';
import type { FoundSkill, GitCheck, Skill } from '@norv/shared/records/skills';
import { rootPath } from '#base/root.ts';
import type { DB } from '#db/open.ts';
import { GitSkillImport, type InspectedSkill } from './git/index.ts';
import type { ResolveAll } from './git/remote.ts';
import type { Audit, SkillStore } from './library.ts';
import { SkillRows } from './rows.ts';
import { materialize, type Placement, pluginCalls } from './run-folder.ts';
import { initCatalog } from './sources/catalog.ts';
import { importSkills } from './sources/import.ts';
import { findSkills, type SkillPlace } from './sources/search.ts';

const CATALOG_DIR = rootPath('server', 'catalog', 'skills');

export interface SkillOptions {
  /** The folder with the Claude command line's skills. Defaults to the one in the home folder. */
  claudeSkillsDir?: string;
  catalogDir?: string;
  /** The folder for temporary clones. */
  cloneRoot?: string;
  /** Looks up a host name for the address check of members. */
  resolveAll?: ResolveAll;
}

export class Skills implements SkillStore {
  readonly rows: SkillRows;
  readonly audit: Audit;
  readonly catalogDir: string;
  readonly #claudeSkillsDir: string;
  readonly #git: GitSkillImport;

  constructor(db: DB, workspaceId: string, audit: Audit, options: SkillOptions = {}) {
    this.rows = new SkillRows(db, workspaceId);
    this.audit = audit;
    this.#claudeSkillsDir =
      options.claudeSkillsDir || process.env.NORV_CLAUDE_SKILLS_DIR || join(homedir(), '.claude', 'skills');
    this.catalogDir = options.catalogDir ?? CATALOG_DIR;
    this.#git = new GitSkillImport(this, options);
  }

  /** Brings the built-in skills up to date. Call once at start-up. */
  init(): { added: number; updated: number } {
    return initCatalog(this);
  }

  // The library.

  /** Null for a team skill, undefined for one that does not exist. */
  ownerOf(skillId: string): string | null | undefined {
    return this.rows.get(skillId)?.userId;
  }

  // Agents.

  /** The names of the skills that the agent loads in this person's tasks. */
  namesFor(agentId: string, principal: string): string[] {
    return this.rows.loadedFor(agentId, principal).map(({ name }) => name);
  }

  /** Whether any skill is assigned to the agent, whoever owns it. */
  hasSkills(agentId: string): boolean {
    return this.rows.isAssigned(agentId);
  }

  /**
   * Cleans a run folder and writes the agent's skills into it in the harness's layout. `principal` is the task's
   * person, or the chat id of a round. Returns the skills that were written completely, as the prompts of Codex and
   * Grok name them. Never throws: a failure is logged and shown in the task's timeline, and the run goes on.
   */
  materialize(
    agentId: string,
    runDir: string,
    harness: Harness,
    principal: string,
    placement: Placement,
  ): string[] {
    return materialize(this, agentId, runDir, harness, principal, placement);
  }

  /**
   * The prompt lines of a Claude run: the skills that load at the agent for a person or round, each with the call under
   * which the command line knows it.
   */
  pluginCalls(agentId: string, principal: string): string[] {
    return pluginCalls(this, agentId, principal);
  }

  // The catalogue and the machine's Claude skills.

  async claudeFinds(): Promise<{ folder: string; finds: FoundSkill[] }> {
    return {
      folder: this.#claudeSkillsDir,
      finds: await findSkills(this.rows, this.#claudeSkills()),
    };
  }

  claudeImport(paths: string[], userId: string): Promise<Skill[]> {
    return importSkills(this, { ...this.#claudeSkills(), commit: null, branch: null }, paths, userId);
  }

  // Git. `by` is the person for whom git runs. `userId` is the person who gets the skills, or null for the team.

  /** Clones a repository and lists its skills. The returned token identifies the clone and is valid for one import. */
  checkGit(url: string, ref: string | null, by: string | null): Promise<GitCheck> {
    return this.#git.check(url, ref, by);
  }

  gitImport(
    token: string,
    paths: string[],
    userId: string | null,
    by: string | null = userId,
  ): Promise<Skill[]> {
    return this.#git.import(token, paths, userId, by);
  }

  /**
   * Imports a skill of the public directory. With a `commit`, throws `RepositoryMoved` if the repository now has
   * another one.
   */
  skillsShImport(
    id: string,
    userId: string | null,
    by: string | null = userId,
    commit: string | null = null,
  ): Promise<Skill[]> {
    return this.#git.importFromDirectory(id, userId, by, commit);
  }

  /** Looks at a skill of the public directory without importing it. */
  inspectSkillsSh(id: string, by: string | null): Promise<InspectedSkill> {
    return this.#git.inspect(id, by);
  }

  async checkUpdate(skillId: string): Promise<SkillUpdateCheck> {
    return this.#git.checkUpdate(skillId);
  }

  update(skillId: string): Promise<Skill> {
    return this.#git.update(skillId);
  }

  #claudeSkills(): SkillPlace {
    const base = this.#claudeSkillsDir;
    return { base, source: 'claude_folder', locationOf: (path) => join(base, path) };
  }
}
