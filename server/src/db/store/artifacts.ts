import { parseJson } from '@norv/shared/json';
import type { Principal } from '@norv/shared/people';
import type { Artifact, ArtifactKind, ArtifactVersion } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { type SqlParams, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { CARD_ARTIFACT, cardField } from './card-sql.ts';
import { now } from './core.ts';
import type { Store } from './index.ts';
import { artifactKeyPrefixes, artifactKeys } from './live-artifact-keys.ts';
import { CHAT_PRINCIPAL, CHAT_SEES, chatSeesParams } from './people.ts';
import { changeRow } from './rows.ts';

/** An artifact whose first version is already written to its path. */
export interface NewArtifact extends Pick<Artifact, 'id' | 'agentId' | 'chatId' | 'title' | 'kind'> {
  taskId?: string | null;
  path: string;
  bytes: number;
}

/** A version that is already written to its path. */
export interface NewArtifactVersion {
  version: number;
  title: string;
  change: string | null;
  path: string;
  bytes: number;
  /** Missing: the artifact stays with its task. */
  taskId?: string | null;
  /** Who built it. */
  agentId?: string | null;
}

export interface ArtifactQuery {
  taskId?: string | null;
  /** Created it or maintains it. */
  agentId?: string | null;
  projectId?: string | null;
  live?: boolean;
  /** Part of the title. */
  q?: string | null;
  /** What belongs to a department; negated, what belongs to none of these. */
  department?: { projectIds: readonly string[]; agentIds: readonly string[]; negate?: boolean } | null;
  /** From 1 to 200, and 200 when missing. */
  limit?: number | null;
  offset?: number | null;
}

/**
 * Documents and pages with their versions. Whoever calls this has written the file before. A deleted artifact
 * keeps its row, versions and files, but is found only where it says so.
 */
export const artifacts = {
  artifact(this: Store, artifact: string): Artifact | null {
    return select(this, 'a.id = ?', '', artifact)[0] ?? null;
  },

  artifactDeleted(this: Store, artifact: string): boolean {
    const sql = 'SELECT deleted IS NOT NULL FROM artifacts WHERE id = ?';
    return valueStatement<number>(this.db, sql).get(artifact) === 1;
  },

  /** The artifacts of a task, else those that an agent created, else all, newest change first. */
  artifacts(
    this: Store,
    { taskId, agentId }: { taskId?: string | null; agentId?: string | null } = {},
    limit = 200,
  ): Artifact[] {
    if (taskId) return select(this, 'a.task_id = ?', `${NEWEST} LIMIT ?`, taskId, limit);
    if (agentId) return select(this, 'a.agent_id = ?', `${NEWEST} LIMIT ?`, agentId, limit);
    return select(this, 'true', `${NEWEST} LIMIT ?`, limit);
  },

  /** What a person sees, newest change first. In live artifacts a changed dataset counts as well. */
  artifactsFor(this: Store, person: string, query: ArtifactQuery = {}): Artifact[] {
    const conditions = [CHAT_SEES('a')];
    const params = chatSeesParams(person);
    const only = (condition: string, ...values: SqlParams): void => {
      conditions.push(condition);
      params.push(...values);
    };

    const { taskId, agentId, projectId, department } = query;
    const title = query.q?.trim();
    if (taskId) only('a.task_id = ?', taskId);
    if (agentId) only('(a.agent_id = ? OR a.maintainer_id = ?)', agentId, agentId);
    if (projectId) only('a.project_id = ?', projectId);
    if (query.live) only('a.live = 1');
    if (title) only('instr(lower(a.title), lower(?)) > 0', title);
    if (department) {
      only(
        department.negate ? `NOT ${IN_DEPARTMENT}` : IN_DEPARTMENT,
        JSON.stringify(department.projectIds),
        JSON.stringify(department.agentIds),
      );
    }

    const limit = Math.min(Math.max(whole(query.limit) || 200, 1), 200);
    const offset = Math.min(Math.max(whole(query.offset), 0), Number.MAX_SAFE_INTEGER);
    return select(
      this,
      conditions.join(' AND '),
      `ORDER BY ${LAST_CHANGE} DESC, a.rowid DESC LIMIT ? OFFSET ?`,
      ...params,
      limit,
      offset,
    );
  },

  liveArtifacts(this: Store): Artifact[] {
    return select(this, 'a.live = 1', NEWEST);
  },

  /** The live artifacts that an agent created or maintains and that the person sees. */
  liveArtifactsMaintainedBy(this: Store, agent: string, person: string, limit = 20): Artifact[] {
    return select(
      this,
      `a.live = 1 AND (a.agent_id = ? OR a.maintainer_id = ?) AND ${CHAT_SEES('a')}`,
      `${NEWEST} LIMIT ?`,
      agent,
      agent,
      ...chatSeesParams(person),
      limit,
    );
  },

  /**
   * The newest live artifacts that an agent may have to do with, of one principal if given. Whether the agent is a
   * member is for the caller to find out.
   */
  liveArtifactsFor(this: Store, agent: string, principal: Principal | null = null): Artifact[] {
    return select(
      this,
      `a.live = 1 AND (
         a.agent_id = @agent OR a.maintainer_id = @agent
         OR EXISTS (SELECT 1 FROM artifact_members WHERE artifact_id = a.id AND agent_id = @agent)
         OR EXISTS (SELECT 1 FROM project_agents WHERE project_id = a.project_id AND agent_id = @agent)
       )
       AND (@principal IS NULL OR @principal = ${CHAT_PRINCIPAL('a')})`,
      `${NEWEST} LIMIT 50`,
      { agent, principal },
    );
  },

  /** The schema it had or has while live; of deleted artifacts too. */
  artifactStoredSchema(this: Store, artifact: string): LiveSchema | null {
    const sql = 'SELECT schema FROM artifacts WHERE id = ?';
    return readSchema(valueStatement<string | null>(this.db, sql).get(artifact) ?? null);
  },

  /** Of deleted artifacts too, the first version first. */
  artifactVersions(this: Store, artifact: string): ArtifactVersion[] {
    return statement<ArtifactVersion>(
      this.db,
      `SELECT version, agent_id AS agentId, change, bytes, created FROM artifact_versions
       WHERE artifact_id = ? ORDER BY version`,
    ).all(artifact);
  },

  /** The agents invited to work on it, in the order they were added. */
  artifactInvited(this: Store, artifact: string): string[] {
    return valueStatement<string>(
      this.db,
      'SELECT agent_id FROM artifact_members WHERE artifact_id = ? ORDER BY added, rowid',
    ).all(artifact);
  },

  /** Of deleted artifacts too, the first version first. */
  artifactVersionPaths(this: Store, artifact: string): { version: number; path: string }[] {
    return statement<{ version: number; path: string }>(
      this.db,
      'SELECT version, path FROM artifact_versions WHERE artifact_id = ? ORDER BY version',
    ).all(artifact);
  },

  /** The file of a version, or of the newest one; of deleted artifacts too. */
  artifactPath(this: Store, artifact: string, version?: number | null): string | null {
    return (
      valueStatement<string>(
        this.db,
        `SELECT path FROM artifact_versions WHERE artifact_id = @artifact AND (@version = 0 OR version = @version)
         ORDER BY version DESC LIMIT 1`,
      ).get({ artifact, version: version ?? 0 }) ?? null
    );
  },

  /** Null also for no artifact. */
  artifactChat(this: Store, artifact: string | null): string | null {
    const sql = 'SELECT chat_id FROM artifacts WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(artifact) ?? null;
  },

  /** Deleted ones too: their people have to hear that they are gone. */
  seesArtifact(this: Store, artifact: string | null, person: string): boolean {
    return this.canSee(this.artifactChat(artifact), person);
  },

  /** It counts for the project of its task, else of its chat. */
  createArtifact(this: Store, values: NewArtifact): Artifact {
    tx(this.db, () => {
      const time = now();
      statement(
        this.db,
        `INSERT INTO artifacts (id, agent_id, chat_id, task_id, title, kind, project_id, created, updated)
         VALUES (@id, @agentId, @chatId, @taskId, @title, @kind,
           coalesce((SELECT project_id FROM tasks WHERE id = @taskId),
             (SELECT project_id FROM chats WHERE id = @chatId)),
           @time, @time)`,
      ).run({
        id: values.id,
        agentId: values.agentId,
        chatId: values.chatId,
        taskId: values.taskId ?? null,
        title: values.title,
        kind: values.kind,
        time,
      });
      insertVersion(this, values.id, { ...values, version: 1, change: null }, time);
    });
    const artifact = this.artifact(values.id);
    if (!artifact) throw new Error('The new artifact is missing');
    return artifact;
  },

  /** A version that exists already is refused, and nothing changes. */
  newArtifactVersion(this: Store, artifact: string, values: NewArtifactVersion): Artifact | null {
    tx(this.db, () => {
      const time = now();
      insertVersion(this, artifact, values, time);
      changeRow(this.db, 'artifacts', artifact, {
        version: values.version,
        title: values.title,
        task_id: values.taskId ?? undefined,
        updated: time,
      });
    });
    return this.artifact(artifact);
  },

  renameArtifact(this: Store, artifact: string, title: string): Artifact | null {
    tx(this.db, () => {
      const sql = 'UPDATE artifacts SET title = ? WHERE id = ? AND deleted IS NULL';
      statement(this.db, sql).run(title, artifact);
      statement(this.db, changeCards("'$.title', ?")).run(title, artifact);
    });
    return this.artifact(artifact);
  },

  /** Without a schema it is switched off, and keeps what it needs to be switched on again. */
  setArtifactLive(this: Store, artifact: string, schema: LiveSchema | null): Artifact | null {
    tx(this.db, () => {
      changeRow(this.db, 'artifacts', artifact, {
        live: schema !== null,
        schema: schema === null ? undefined : JSON.stringify(schema),
      });
      statement(this.db, changeCards("'$.live', json(?)")).run(schema ? 'true' : 'false', artifact);
    });
    return this.artifact(artifact);
  },

  setArtifactPinned(this: Store, artifact: string, pinned: boolean): Artifact | null {
    changeRow(this.db, 'artifacts', artifact, { pinned });
    return this.artifact(artifact);
  },

  setArtifactInstructions(this: Store, artifact: string, instructions: string): Artifact | null {
    changeRow(this.db, 'artifacts', artifact, { instructions });
    return this.artifact(artifact);
  },

  setArtifactMaintainer(this: Store, artifact: string, agent: string): Artifact | null {
    changeRow(this.db, 'artifacts', artifact, { maintainer_id: agent });
    return this.artifact(artifact);
  },

  /** Who is a member already stays as added before. */
  addArtifactMember(this: Store, artifact: string, agent: string, invitedBy: string): void {
    statement(
      this.db,
      `INSERT INTO artifact_members (artifact_id, agent_id, added, added_by) VALUES (?, ?, ?, ?)
       ON CONFLICT DO NOTHING`,
    ).run(artifact, agent, now(), invitedBy);
  },

  removeArtifactMember(this: Store, artifact: string, agent: string): void {
    const sql = 'DELETE FROM artifact_members WHERE artifact_id = ? AND agent_id = ?';
    statement(this.db, sql).run(artifact, agent);
  },

  /** For an agent that is archived. */
  removeAgentFromArtifacts(this: Store, agent: string): void {
    statement(this.db, 'DELETE FROM artifact_members WHERE agent_id = ?').run(agent);
  },

  /** For files that move. */
  setArtifactVersionPath(this: Store, artifact: string, version: number, path: string): void {
    const sql = 'UPDATE artifact_versions SET path = ? WHERE artifact_id = ? AND version = ?';
    statement(this.db, sql).run(path, artifact, version);
  },

  /** Its live data, rules and members go with it. Its files stay. */
  deleteArtifact(this: Store, artifact: string): void {
    tx(this.db, () => {
      changeRow(this.db, 'artifacts', artifact, { deleted: now(), live: false, pinned: false });
      for (const table of LIVE_TABLES) {
        statement(this.db, `DELETE FROM ${table} WHERE artifact_id = ?`).run(artifact);
      }
      const withPrefix = statement(
        this.db,
        'DELETE FROM heartbeat WHERE substr(key, 1, length(@prefix)) = @prefix',
      );
      for (const prefix of artifactKeyPrefixes(artifact)) withPrefix.run({ prefix });
      const withKey = statement(this.db, 'DELETE FROM heartbeat WHERE key = ?');
      for (const key of artifactKeys(artifact)) withKey.run(key);
      // The people's rules, the webhook and the read-only links: their addresses find nothing from now on.
      for (const family of ['artifact-rules', 'artifact-hook', 'artifact-link']) {
        withKey.run(`${family}:${artifact}`);
      }
      statement(this.db, changeCards("'$.deleted', json('true')")).run(artifact);
    });
  },
};

const LIVE_TABLES = [
  'artifact_data',
  'artifact_data_history',
  'artifact_sources',
  'artifact_members',
  'artifact_triggers',
] as const;

const NEWEST = 'ORDER BY a.updated DESC, a.rowid DESC';

const LAST_CHANGE = `CASE WHEN a.live = 1
  THEN max(a.updated, coalesce((SELECT max(updated) FROM artifact_data WHERE artifact_id = a.id), ''))
  ELSE a.updated END`;

/**
 * By its project, else by the agent that created it. Never NULL, so that it can be negated. Parameters: the
 * department's projects and agents as JSON lists.
 */
const IN_DEPARTMENT = `coalesce(
  a.project_id IN (SELECT value FROM json_each(?))
  OR (a.project_id IS NULL AND a.agent_id IN (SELECT value FROM json_each(?))),
  0
)`;

/** Changes a member in all cards of an artifact. Parameters: those of the change, then the artifact. */
const changeCards = (change: string): string =>
  `UPDATE messages SET card = json_set(card, ${change})
   WHERE ${CARD_ARTIFACT} = ? AND ${cardField('type')} = 'artifact'`;

interface ArtifactRow {
  id: string;
  agent_id: string;
  chat_id: string;
  task_id: string | null;
  title: string;
  kind: ArtifactKind;
  version: number;
  created: Timestamp;
  updated: Timestamp;
  project_id: string | null;
  live: number;
  schema: string | null;
  maintainer_id: string | null;
  instructions: string;
  pinned: number;
}

function select(store: Store, where: string, rest: string, ...params: SqlParams): Artifact[] {
  return statement<ArtifactRow>(
    store.db,
    `SELECT a.id, a.agent_id, a.chat_id, a.task_id, a.title, a.kind, a.version, a.created, a.updated,
       a.project_id, a.live, a.schema, a.maintainer_id, a.instructions, a.pinned
     FROM artifacts a WHERE a.deleted IS NULL AND ${where} ${rest}`,
  )
    .all(...params)
    .map(toArtifact);
}

function toArtifact(row: ArtifactRow): Artifact {
  const artifact: Artifact = {
    id: row.id,
    agentId: row.agent_id,
    chatId: row.chat_id,
    taskId: row.task_id,
    title: row.title,
    kind: row.kind,
    version: row.version,
    created: row.created,
    updated: row.updated,
    projectId: row.project_id,
    maintainerId: row.maintainer_id,
  };
  if (row.live === 1) {
    return {
      ...artifact,
      live: true,
      schema: readSchema(row.schema),
      instructions: row.instructions,
      pinned: row.pinned === 1,
    };
  }
  return row.schema ? { ...artifact, liveOff: true } : artifact;
}

function readSchema(json: string | null): LiveSchema | null {
  const schema = parseJson(json);
  return typeof schema === 'object' && !Array.isArray(schema) ? (schema as LiveSchema | null) : null;
}

function insertVersion(
  store: Store,
  artifact: string,
  values: Pick<NewArtifactVersion, 'version' | 'change' | 'bytes' | 'path' | 'agentId'>,
  time: Timestamp,
): void {
  statement(
    store.db,
    `INSERT INTO artifact_versions (artifact_id, version, change, bytes, path, created, agent_id)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  ).run(artifact, values.version, values.change, values.bytes, values.path, time, values.agentId ?? null);
}

/** Cut to a whole number; 0 for what is missing or none. */
function whole(value: number | null | undefined): number {
  return Math.trunc(value ?? 0) || 0;
}
