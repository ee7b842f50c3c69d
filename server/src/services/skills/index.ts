/**
 * Skills: instructions with files that agents load in their tasks.
 *
 * A person writes a skill, installs it from the catalogue, or imports it from a folder, a git repository or the public
 * directory (`sources/`, `git/`). Every change adds a version. A skill belongs to one person or to the whole team, and
 * is assigned to agents, optionally pinned to a version (`assign.ts`). Before each run of a task, `run-folder.ts` writes
 * the agent's skills into the run folder. The CEO proposes skills on cards (`proposals/`).
 *
 * The methods expect that the caller has checked whether the person may see or change the skill. They refuse a request
 * with `HttpError` and then store nothing.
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
import type { SkillDetails, SkillUpdateCheck } from '@norv/shared/api/skills';
import type { Harness } from '@norv/shared/records/agent';
import type { AgentTools } from '@norv/shared/records/apps';
import type { CatalogSkill, FoundSkill, GitCheck, Skill, SkillVersion } from '@norv/shared/records/skills';
import { rootPath } from '#base/root.ts';
import type { DB } from '#db/open.ts';
import { agentSkills, assignAllowed, type Permission, setAgent } from './assign.ts';
import { GitSkillImport, type InspectedSkill } from './git/index.ts';
import type { ResolveAll } from './git/remote.ts';
import { endSkillGits } from './git/run.ts';
import {
  type Audit,
  create,
  detail,
  library,
  remove,
  restore,
  type SkillContent,
  type SkillStore,
  save,
  setShared,
  skill,
  version,
} from './library.ts';
import { SkillRows } from './rows.ts';
import { materialize, type Placement, pluginCalls } from './run-folder.ts';
import { type CatalogInfo, catalog, catalogInfo, initCatalog, install } from './sources/catalog.ts';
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

export class Skills {
  readonly #store: SkillStore;
  readonly #claudeSkillsDir: string;
  readonly #catalogDir: string;
  readonly #git: GitSkillImport;

  constructor(db: DB, workspaceId: string, audit: Audit, options: SkillOptions = {}) {
    this.#store = { rows: new SkillRows(db, workspaceId), audit };
    this.#claudeSkillsDir =
      options.claudeSkillsDir || process.env.NORV_CLAUDE_SKILLS_DIR || join(homedir(), '.claude', 'skills');
    this.#catalogDir = options.catalogDir ?? CATALOG_DIR;
    this.#git = new GitSkillImport(this.#store, options);
  }

  /** Brings the built-in skills up to date. Call once at start-up. */
  init(): { added: number; updated: number } {
    return initCatalog(this.#store, this.#catalogDir);
  }

  /** Ends every running git. Call at shutdown. */
  stop(): void {
    endSkillGits();
  }

  // The library.

  /** The skills that a person sees: their own and the team's, by name. */
  library(userId: string): Skill[] {
    return library(this.#store, userId);
  }

  skill(skillId: string): Skill {
    return skill(this.#store, skillId);
  }

  /** The skill with the files of its current version, and the list of its versions. */
  detail(skillId: string): SkillDetails {
    return detail(this.#store, skillId);
  }

  version(skillId: string, versionId: string): SkillVersion {
    return version(this.#store, skillId, versionId);
  }

  /** Null for a team skill, undefined for one that does not exist. */
  ownerOf(skillId: string): string | null | undefined {
    return this.#store.rows.get(skillId)?.userId;
  }

  create(values: { skillMd: string; slug?: unknown }, userId: string): Skill {
    return create(this.#store, values, userId);
  }

  /** Adds a version, unless the content is the same as before. */
  save(skillId: string, content: SkillContent, author?: string): Skill {
    return save(this.#store, skillId, content, author);
  }

  /** Adds a version with the files of an earlier one. */
  restore(skillId: string, versionId: string): Skill {
    return restore(this.#store, skillId, versionId);
  }

  delete(skillId: string): void {
    remove(this.#store, skillId);
  }

  /** Makes the skill the team's, or the person's own. */
  setShared(skillId: string, shared: boolean, userId: string): Skill {
    return setShared(this.#store, skillId, shared, userId);
  }

  // Agents.

  /** Checks whether the person may assign the skill to the agent, or without an agent, whether they may remove it. */
  assignAllowed(skillId: string, userId: string, agentId?: string): Permission {
    return assignAllowed(this.#store, skillId, userId, agentId);
  }

  /** Assigns the skill to an agent, or removes the assignment. Without a version, the agent uses the current one. */
  setAgent(agentId: string, skillId: string, active: boolean, versionId: string | null = null): void {
    setAgent(this.#store, agentId, skillId, active, versionId);
  }

  /** The person's library with each skill's state at the agent. */
  agentSkills(agentId: string, userId: string): AgentTools['skills'] {
    return agentSkills(this.#store, agentId, userId);
  }

  /** The names of the skills that the agent loads in this person's tasks. */
  namesFor(agentId: string, principal: string): string[] {
    return this.#store.rows.loadedFor(agentId, principal).map(({ name }) => name);
  }

  /** Whether any skill is assigned to the agent, whoever owns it. */
  hasSkills(agentId: string): boolean {
    return this.#store.rows.isAssigned(agentId);
  }

  /**
   * Writes the agent's skills into a run folder in the harness's layout. `principal` is the task's person, or the chat
   * id of a round. Returns the written skills with their folders, and never throws.
   */
  materialize(
    agentId: string,
    runDir: string,
    harness: Harness,
    principal: string,
    placement: Placement,
  ): string[] {
    return materialize(this.#store, agentId, runDir, harness, principal, placement);
  }

  /** The prompt lines of the skills that load at the agent for a person or round, each with its call. */
  pluginCalls(agentId: string, principal: string): string[] {
    return pluginCalls(this.#store, agentId, principal);
  }

  // The catalogue and the machine's Claude skills.

  catalog(userId: string): CatalogSkill[] {
    return catalog(this.#store, this.#catalogDir, userId);
  }

  /** Installs a private copy, or returns the skill that the person already has. */
  install(slug: string, userId: string): Skill {
    return install(this.#store, this.#catalogDir, slug, userId);
  }

  /** Describes a catalogue skill, or returns null if there is none of that name. */
  catalogInfo(slug: string): CatalogInfo | null {
    return catalogInfo(this.#catalogDir, slug);
  }

  async claudeFinds(): Promise<{ folder: string; finds: FoundSkill[] }> {
    return {
      folder: this.#claudeSkillsDir,
      finds: await findSkills(this.#store.rows, this.#claudeSkills()),
    };
  }

  claudeImport(paths: string[], userId: string): Promise<Skill[]> {
    return importSkills(this.#store, { ...this.#claudeSkills(), commit: null, branch: null }, paths, userId);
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
