import { parseJson } from '@norv/shared/json';
import type { Artifact, ArtifactKind, ArtifactVersion } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Principal } from '@norv/shared/team/people';
import { type SqlParams, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { CARD_ARTIFACT, cardField } from './card-sql.ts';
import { now } from './core.ts';
import type { Store } from './index.ts';
import { artifactKeyPrefixes, artifactKeys } from './live-artifact-keys.ts';
import { CHAT_PRINCIPAL, CHAT_SEES, chatSeesParams } from './people.ts';
import { changeRow } from './rows.ts';

/** A new artifact. The caller has already written its first version to `path`. */
export interface NewArtifact extends Pick<Artifact, 'id' | 'agentId' | 'chatId' | 'title' | 'kind'> {
  taskId?: string | null;
  path: string;
  bytes: number;
}

/** A new version. The caller has already written it to its path. */
export interface NewArtifactVersion {
  version: number;
  title: string;
  change: string | null;
  path: string;
  bytes: number;
  /** Missing: the artifact stays with its task. */
  taskId?: string | null;
  /** The agent that made this version. */
  agentId?: string | null;
}

export interface ArtifactQuery {
  taskId?: string | null;
  /** The agent that created or maintains the artifact. */
  agentId?: string | null;
  projectId?: string | null;
  live?: boolean;
  /** A text that occurs in the title. */
  q?: string | null;
  /** Only artifacts of one department. With `negate`, only those that belong to none of these projects and agents. */
  department?: { projectIds: readonly string[]; agentIds: readonly string[]; negate?: boolean } | null;
  /** From 1 to 200; missing: 200. */
  limit?: number | null;
  offset?: number | null;
}

/**
 * Documents and pages with their versions. Callers write the files before they call. A deleted artifact keeps its row,
 * versions and files, but only the operations that say so return it.
 */
export const artifacts = {
  artifact(this: Store, artifact: string): Artifact | null {
    return select(this, 'a.id = ?', '', artifact)[0] ?? null;
  },

  artifactDeleted(this: Store, artifact: string): boolean {
    const sql = 'SELECT deleted IS NOT NULL FROM artifacts WHERE id = ?';
    return valueStatement<number>(this.db, sql).get(artifact) === 1;
  },

  /** The artifacts of a task, else of a chat, else those that an agent created, else all, newest change first. */
  artifacts(
    this: Store,
    { taskId, chatId, agentId }: { taskId?: string | null; chatId?: string; agentId?: string | null } = {},
    limit = 200,
  ): Artifact[] {
    if (taskId) return select(this, 'a.task_id = ?', `${NEWEST} LIMIT ?`, taskId, limit);
    if (chatId) return select(this, 'a.chat_id = ?', `${NEWEST} LIMIT ?`, chatId, limit);
    if (agentId) return select(this, 'a.agent_id = ?', `${NEWEST} LIMIT ?`, agentId, limit);
    return select(this, 'true', `${NEWEST} LIMIT ?`, limit);
  },

  /**
   * The artifacts that a person may see, newest change first. For a live artifact, a changed dataset counts as a
   * change.
   */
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
   * The live artifacts that an agent may work on, newest change of page or data first, optionally only those of one
   * principal. The caller still has to check whether the agent is a member.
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
      `ORDER BY ${LAST_CHANGE} DESC, a.rowid DESC LIMIT 50`,
      { agent, principal },
    );
  },

  /** The schema that the artifact has or had while it was live. Also works for deleted artifacts. */
  artifactStoredSchema(this: Store, artifact: string): LiveSchema | null {
    const sql = 'SELECT schema FROM artifacts WHERE id = ?';
    return readSchema(valueStatement<string | null>(this.db, sql).get(artifact) ?? null);
  },

  /** All versions, oldest first. Also works for deleted artifacts. */
  artifactVersions(this: Store, artifact: string): ArtifactVersion[] {
    return statement<ArtifactVersion>(
      this.db,
      `SELECT version, agent_id AS agentId, change, bytes, created FROM artifact_versions
       WHERE artifact_id = ? ORDER BY version`,
    ).all(artifact);
  },

  /** Whether a version was made in this chat and task, where its card is. */
  isArtifactVersionOf(
    this: Store,
    { id, version }: Pick<Artifact, 'id' | 'version'>,
    { chatId, taskId }: { chatId: string; taskId: string | null },
  ): boolean {
    const sql = `SELECT 1 FROM messages WHERE ${CARD_ARTIFACT} = ? AND ${cardField('version')} = ?
      AND chat_id = ? AND task_id IS ? LIMIT 1`;
    return valueStatement<number>(this.db, sql).get(id, version, chatId, taskId) === 1;
  },

  /** The agents that were invited to work on the artifact, in the order in which they were added. */
  artifactInvited(this: Store, artifact: string): string[] {
    return valueStatement<string>(
      this.db,
      'SELECT agent_id FROM artifact_members WHERE artifact_id = ? ORDER BY added, rowid',
    ).all(artifact);
  },

  /** The paths of all versions, oldest first. Also works for deleted artifacts. */
  artifactVersionPaths(this: Store, artifact: string): { version: number; path: string }[] {
    return statement<{ version: number; path: string }>(
      this.db,
      'SELECT version, path FROM artifact_versions WHERE artifact_id = ? ORDER BY version',
    ).all(artifact);
  },

  /** The path of a version, or of the newest one. Also works for deleted artifacts. */
  artifactPath(this: Store, artifact: string, version?: number | null): string | null {
    return (
      valueStatement<string>(
        this.db,
        `SELECT path FROM artifact_versions WHERE artifact_id = @artifact AND (@version = 0 OR version = @version)
         ORDER BY version DESC LIMIT 1`,
      ).get({ artifact, version: version ?? 0 }) ?? null
    );
  },

  /** The chat of an artifact. Null if there is none, or if `artifact` is null. */
  artifactChat(this: Store, artifact: string | null): string | null {
    const sql = 'SELECT chat_id FROM artifacts WHERE id = ?';
    return valueStatement<string | null>(this.db, sql).get(artifact) ?? null;
  },

  /**
   * Whether the person may see the artifact. Also works for deleted ones, whose people still receive the event about
   * the deletion.
   */
  seesArtifact(this: Store, artifact: string | null, person: string): boolean {
    return this.canSee(this.artifactChat(artifact), person);
  },

  /** Creates an artifact in the project of its task, or else of its chat. */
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

  /** Adds a version. Throws and changes nothing if the version already exists. */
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

  /**
   * Makes the artifact live with this schema. Null switches it off, but keeps the old schema, so that it can be
   * switched on again.
   */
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

  /** Moves the artifact to another chat, whose people see it from then on. It stays in its project. */
  moveArtifact(this: Store, artifact: string, chatId: string): void {
    changeRow(this.db, 'artifacts', artifact, { chat_id: chatId, task_id: null });
  },

  setArtifactMaintainer(this: Store, artifact: string, agent: string): Artifact | null {
    changeRow(this.db, 'artifacts', artifact, { maintainer_id: agent });
    return this.artifact(artifact);
  },

  /** Invites an agent. Changes nothing for an agent that is already a member. */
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

  /** Removes an archived agent from all artifacts. */
  removeAgentFromArtifacts(this: Store, agent: string): void {
    statement(this.db, 'DELETE FROM artifact_members WHERE agent_id = ?').run(agent);
  },

  /** Updates the stored path after a file was moved. */
  setArtifactVersionPath(this: Store, artifact: string, version: number, path: string): void {
    const sql = 'UPDATE artifact_versions SET path = ? WHERE artifact_id = ? AND version = ?';
    statement(this.db, sql).run(path, artifact, version);
  },

  /** Marks the artifact as deleted and removes its live data, rules and members. Its files stay. */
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
      // Remove people's rules, the webhook and the read-only links, so that their addresses stop working.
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
  'artifact_older_entries',
  'artifact_sources',
  'artifact_members',
  'artifact_triggers',
] as const;

const NEWEST = 'ORDER BY a.updated DESC, a.rowid DESC';

const LAST_CHANGE = `CASE WHEN a.live = 1
  THEN max(a.updated, coalesce((SELECT max(updated) FROM artifact_data WHERE artifact_id = a.id), ''))
  ELSE a.updated END`;

/**
 * Whether the artifact belongs to a department: by its project, or else by the agent that created it. Never NULL, so it
 * can be negated. Parameters: the department's projects and its agents, each as a JSON list.
 */
const IN_DEPARTMENT = `coalesce(
  a.project_id IN (SELECT value FROM json_each(?))
  OR (a.project_id IS NULL AND a.agent_id IN (SELECT value FROM json_each(?))),
  0
)`;

/** Changes a field in all cards of an artifact. Parameters: those of `change`, then the artifact. */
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

/** The number without its fraction; 0 for a missing or invalid one. */
function whole(value: number | null | undefined): number {
  return Math.trunc(value ?? 0) || 0;
}
