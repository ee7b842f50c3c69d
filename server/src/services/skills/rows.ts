import { parseJson } from '@norv/shared/json';
import type { SkillFile, SkillSource, SkillTrust, SkillVersion } from '@norv/shared/records/skills';
import type { DB } from '#db/open.ts';
import { type SqlParams, statement, valueStatement } from '#db/statements.ts';
import { id, now } from '#db/store/core.ts';

/** A skill as it is stored, without its files. */
export interface SkillRow {
  id: string;
  slug: string;
  name: string;
  description: string;
  category: string | null;
  sourceType: SkillSource;
  sourceLocation: string | null;
  sourceRef: string | null;
  catalogHash: string | null;
  trust: SkillTrust;
  currentVersionId: string | null;
  deleted: string | null;
  created: string;
  updated: string;
  sourceBranch: string | null;
  updateCommit: string | null;
  updateChecked: string | null;
  /** Null for a team skill. */
  userId: string | null;
}

/** The columns that are written through `update`, by their field. */
const COLUMNS = {
  name: 'name',
  description: 'description',
  category: 'category',
  sourceRef: 'source_ref',
  catalogHash: 'catalog_hash',
  trust: 'trust',
  currentVersionId: 'current_version_id',
  deleted: 'deleted',
  updated: 'updated',
  sourceBranch: 'source_branch',
  updateCommit: 'update_commit',
  updateChecked: 'update_checked',
  userId: 'user_id',
} satisfies Partial<Record<keyof SkillRow, string>>;

/** A version without its files. */
export interface VersionInfo extends Omit<SkillVersion, 'files'> {
  fileCount: number;
}

/** A skill that an agent loads, with the version that the assignment pins or that is current. */
export interface LoadedSkill {
  id: string;
  slug: string;
  name: string;
  versionId: string | null;
}

export interface AssignmentRow {
  agentId: string;
  skillId: string;
  versionId: string | null;
}

const SELECT = `
  SELECT id, slug, name, description, category, source_type AS sourceType, source_location AS sourceLocation,
         source_ref AS sourceRef, catalog_hash AS catalogHash, trust, current_version_id AS currentVersionId, deleted,
         created, updated, source_branch AS sourceBranch, update_commit AS updateCommit,
         update_checked AS updateChecked, user_id AS userId
  FROM skills WHERE workspace_id = ?`;

/** The tables `skills`, `skill_versions` and `agent_skills`. */
export class SkillRows {
  readonly db: DB;
  readonly #workspaceId: string;
  /**
   * A cache by version id. Versions never change, and reading one from the database is slow, because SQLite has to
   * read past all of its files.
   */
  readonly #versions = new Map<string, VersionInfo>();

  constructor(db: DB, workspaceId: string) {
    this.db = db;
    this.#workspaceId = workspaceId;
  }

  /** Undefined for a deleted skill. */
  get(skillId: string): SkillRow | undefined {
    return this.#all('AND id = ? AND deleted IS NULL', skillId)[0];
  }

  /** The skills that a person sees: their own and the team's. */
  visibleTo(userId: string): SkillRow[] {
    return this.#all(
      'AND deleted IS NULL AND (user_id IS NULL OR user_id = ?) ORDER BY name COLLATE NOCASE, rowid',
      userId,
    );
  }

  /** All skills that were imported from one location, deleted ones last. Several people may each have a copy. */
  from(source: SkillSource, location: string): SkillRow[] {
    return this.#all(
      'AND source_type = ? AND source_location = ? ORDER BY deleted IS NOT NULL, rowid',
      source,
      location,
    );
  }

  /**
   * The skill from this location that gets a new version when the person imports it again. The person's own skill
   * comes before the team's; for the team (null), only a team skill fits.
   */
  importedFrom(source: SkillSource, location: string, userId: string | null): SkillRow | undefined {
    const existing = this.from(source, location).filter(({ deleted }) => !deleted);
    const own = userId === null ? undefined : existing.find((row) => row.userId === userId);
    return own ?? existing.find((row) => row.userId === null);
  }

  /** The locations of all skills from this source, whoever owns them. */
  locations(source: SkillSource): Set<string> {
    const sql = `SELECT source_location FROM skills
      WHERE workspace_id = ? AND source_type = ? AND deleted IS NULL AND source_location IS NOT NULL`;
    return new Set(valueStatement<string>(this.db, sql).all(this.#workspaceId, source));
  }

  slugTaken(slug: string): boolean {
    const sql = 'SELECT 1 FROM skills WHERE workspace_id = ? AND slug = ? AND deleted IS NULL';
    return valueStatement(this.db, sql).get(this.#workspaceId, slug) !== undefined;
  }

  add(values: Pick<SkillRow, 'slug' | 'name' | 'sourceType' | 'sourceLocation' | 'userId'>): string {
    const skillId = id('skl');
    statement(
      this.db,
      `INSERT INTO skills (id, workspace_id, slug, name, source_type, source_location, user_id, created, updated)
       VALUES (@skillId, @workspaceId, @slug, @name, @sourceType, @sourceLocation, @userId, @time, @time)`,
    ).run({ ...values, skillId, workspaceId: this.#workspaceId, time: now() });
    return skillId;
  }

  update(skillId: string, values: Partial<Pick<SkillRow, keyof typeof COLUMNS>>): void {
    const names = (Object.keys(COLUMNS) as (keyof typeof COLUMNS)[]).filter((name) => name in values);
    const changes = names.map((name) => `${COLUMNS[name]} = ?`).join(', ');
    const params = names.map((name) => values[name] ?? null);
    statement(this.db, `UPDATE skills SET ${changes} WHERE id = ?`).run(...params, skillId);
  }

  addVersion(skillId: string, version: { files: SkillFile[]; note: string; author: string }): string {
    const versionId = id('skv');
    const latest = valueStatement<number | null>(
      this.db,
      'SELECT max(revision) FROM skill_versions WHERE skill_id = ?',
    ).get(skillId);
    statement(
      this.db,
      `INSERT INTO skill_versions (id, skill_id, revision, files, note, author, created) VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ).run(
      versionId,
      skillId,
      (latest ?? 0) + 1,
      JSON.stringify(version.files),
      version.note,
      version.author,
      now(),
    );
    return versionId;
  }

  /** All versions of a skill, the newest first. */
  versions(skillId: string): VersionInfo[] {
    const sql = 'SELECT id FROM skill_versions WHERE skill_id = ? ORDER BY revision DESC';
    return valueStatement<string>(this.db, sql)
      .all(skillId)
      .flatMap((versionId) => this.version(versionId) ?? []);
  }

  version(versionId: string | null): VersionInfo | undefined {
    if (versionId === null) return undefined;
    const known = this.#versions.get(versionId);
    if (known) return known;
    const version = statement<VersionInfo>(
      this.db,
      `SELECT id, revision, note, author, created,
              CASE WHEN json_valid(files) THEN json_array_length(files) ELSE 0 END AS fileCount
       FROM skill_versions WHERE id = ?`,
    ).get(versionId);
    // Do not cache a version during a transaction, which may still be rolled back.
    if (version && !this.db.inTransaction) this.#versions.set(versionId, version);
    return version;
  }

  /** Whether the version belongs to the skill. */
  hasVersion(skillId: string, versionId: string): boolean {
    const sql = 'SELECT 1 FROM skill_versions WHERE id = ? AND skill_id = ?';
    return valueStatement(this.db, sql).get(versionId, skillId) !== undefined;
  }

  /** The files of a version. Reads up to 10 MiB, so never call it for a list of skills. */
  files(versionId: string | null): SkillFile[] {
    if (versionId === null) return [];
    const sql = 'SELECT files FROM skill_versions WHERE id = ?';
    return (parseJson(valueStatement<string>(this.db, sql).get(versionId)) ?? []) as SkillFile[];
  }

  /** Renames the author that an earlier release gave to versions from the catalogue. */
  renameCatalogAuthor(): void {
    statement(this.db, "UPDATE skill_versions SET author = 'catalog' WHERE author = 'katalog'").run();
    this.#versions.clear();
  }

  assignments(): AssignmentRow[] {
    const sql = `SELECT agent_id AS agentId, skill_id AS skillId, version_id AS versionId
      FROM agent_skills ORDER BY created, rowid`;
    return statement<AssignmentRow>(this.db, sql).all();
  }

  agentsOf(skillId: string): string[] {
    const sql = 'SELECT agent_id FROM agent_skills WHERE skill_id = ? ORDER BY created, rowid';
    return valueStatement<string>(this.db, sql).all(skillId);
  }

  /** The skills that the agent loads in the tasks of a person or round, by slug. A round loads only team skills. */
  loadedFor(agentId: string, principal: string): LoadedSkill[] {
    return statement<LoadedSkill>(
      this.db,
      `SELECT s.id, s.slug, s.name, coalesce(a.version_id, s.current_version_id) AS versionId
       FROM agent_skills a JOIN skills s ON s.id = a.skill_id
       WHERE a.agent_id = ? AND s.workspace_id = ? AND s.deleted IS NULL AND (s.user_id IS NULL OR s.user_id = ?)
       ORDER BY s.slug`,
    ).all(agentId, this.#workspaceId, principal);
  }

  isPrivateAgent(agentId: string): boolean {
    const sql = "SELECT 1 FROM agents WHERE id = ? AND visibility = 'private'";
    return valueStatement(this.db, sql).get(agentId) !== undefined;
  }

  isAssigned(agentId: string): boolean {
    const sql = `SELECT 1 FROM agent_skills a JOIN skills s ON s.id = a.skill_id
      WHERE a.agent_id = ? AND s.deleted IS NULL LIMIT 1`;
    return valueStatement(this.db, sql).get(agentId) !== undefined;
  }

  /** Assigns the skill to the agent, or replaces the pinned version of the assignment. */
  assign({ agentId, skillId, versionId }: AssignmentRow): void {
    statement(
      this.db,
      `INSERT INTO agent_skills (agent_id, skill_id, version_id, created) VALUES (?, ?, ?, ?)
       ON CONFLICT (agent_id, skill_id) DO UPDATE SET version_id = excluded.version_id`,
    ).run(agentId, skillId, versionId, now());
  }

  /** Removes the skill's assignment to one agent, or to all. */
  unassign(skillId: string, agentId: string | null = null): void {
    const sql = 'DELETE FROM agent_skills WHERE skill_id = ? AND (? IS NULL OR agent_id = ?)';
    statement(this.db, sql).run(skillId, agentId, agentId);
  }

  #all(condition: string, ...params: SqlParams): SkillRow[] {
    return statement<SkillRow>(this.db, `${SELECT} ${condition}`).all(this.#workspaceId, ...params);
  }
}

/** Whether the skill is the team's or the person's own. */
export function isVisibleTo({ userId }: Pick<SkillRow, 'userId'>, person: string): boolean {
  return userId === null || userId === person;
}
