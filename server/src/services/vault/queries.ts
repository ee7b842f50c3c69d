import type { SecretAccess, SecretInfo, SecretUsage } from '@norv/shared/records/vault';
import { whoActs } from '#base/acting-person.ts';
import type { DB } from '#db/open.ts';
import { type SqlValue, statement, valueStatement } from '#db/statements.ts';
import { id, now } from '#db/store/core.ts';

/**
 * Prefix of the targets for the passwords of web logins. These secrets are managed and listed by the service for web
 * logins.
 */
export const WEB_LOGIN_TARGET = 'web-login:';
/** The consumer of web logins in the access log. The path of such a row is `WEB_LOGIN_TARGET` and the domain. */
export const WEB_LOGIN_CONSUMER = 'web-login';

/** A user of a secret, such as a connection or a part of the daemon. */
export interface Target {
  type: SecretUsage['targetType'];
  id: string;
}

export interface SecretRow {
  id: string;
  key: string;
  name: string;
  description: string | null;
  version: number;
  deleted: string | null;
}

/** An encrypted value, as it is stored. */
export interface VersionRow {
  version: number;
  material: string;
  fingerprint: string;
  hint: string;
}

export type AccessRow = Readonly<
  Record<
    | 'secretId'
    | 'actorType'
    | 'actorId'
    | 'consumerType'
    | 'consumerId'
    | 'path'
    | 'runId'
    | 'agentId'
    | 'taskId'
    | 'result'
    | 'error'
    | 'userId',
    string | null
  > & { version: number | null }
>;

type Params = Readonly<Record<string, SqlValue>>;
type Bare = Omit<SecretInfo, 'usages'>;

const INFO = `
  SELECT s.id, s.key, s.name, s.description, s.scope, s.current_version AS version,
         coalesce(v.hint, '…') AS hint, s.last_used AS lastUsed, s.rotated, s.created, s.updated
  FROM secrets s
  LEFT JOIN secret_versions v ON v.secret_id = s.id AND v.version = s.current_version
  WHERE s.workspace_id = @workspace AND s.deleted IS NULL`;

/** Workspace secrets are visible to the owner, and personal ones only to their person. */
const VISIBLE = `
  (s.owner_user_id = @person OR (s.scope = 'workspace' AND @owner))
  AND NOT EXISTS (SELECT 1 FROM secret_bindings b WHERE b.secret_id = s.id AND b.target_type = 'system'
                  AND b.target_id GLOB '${WEB_LOGIN_TARGET}*')`;

const USAGES = `
  SELECT b.secret_id AS secretId, b.target_type AS targetType, b.target_id AS targetId, b.path,
         CASE WHEN b.target_type = 'system' AND b.target_id = 'claude-login' THEN 'Claude-Login'
              ELSE coalesce(c.name, b.target_id) END AS targetName
  FROM secret_bindings b
  LEFT JOIN connections c ON b.target_type = 'connection' AND c.id = b.target_id
  WHERE b.workspace_id = @workspace`;

const ACCESSES = `
  SELECT id, secret_id AS secretId, version, consumer_type AS consumerType, consumer_id AS consumerId, path,
         agent_id AS agentId, task_id AS taskId, result, error, time, user_id AS userId
  FROM secret_accesses WHERE workspace_id = @workspace`;

/** Reads and writes the tables of the vault for one workspace. */
export class VaultQueries {
  readonly #db: DB;
  readonly #workspace: string;

  constructor(db: DB, workspace: string) {
    this.#db = db;
    this.#workspace = workspace;
  }

  // Secrets.

  /** Returns the row of a secret, even of a deleted one. */
  secret(secretId: string): SecretRow | undefined {
    return this.#all<SecretRow>(
      `SELECT id, key, name, description, current_version AS version, deleted
       FROM secrets WHERE workspace_id = @workspace AND id = @secretId`,
      { secretId },
    )[0];
  }

  info(secretId: string): SecretInfo | null {
    const [secret] = this.#all<Bare>(`${INFO} AND s.id = @secretId`, { secretId });
    return secret ? { ...secret, usages: this.usages(secretId) } : null;
  }

  /** Returns those of the secrets that are not deleted, without their usages. */
  secretsWithoutUsages(secretIds: readonly string[]): Bare[] {
    const sql = `${INFO} AND s.id IN (SELECT value FROM json_each(@ids))`;
    return this.#all<Bare>(sql, { ids: JSON.stringify(secretIds) });
  }

  idOf(key: string, owner: string | null): string | undefined {
    return this.#value<string>(
      `SELECT id FROM secrets
       WHERE workspace_id = @workspace AND key = @key AND owner_user_id IS @owner AND deleted IS NULL`,
      { key, owner },
    );
  }

  /** Returns the secrets that a person may see, unsorted. */
  visible(person: string, owner: boolean): SecretInfo[] {
    const usages = new Map<string, SecretUsage[]>();
    for (const { secretId, ...usage } of this.#all<SecretUsage & { secretId: string }>(
      `${USAGES} ORDER BY b.rowid`,
    )) {
      const list = usages.get(secretId);
      if (list) list.push(usage);
      else usages.set(secretId, [usage]);
    }
    return this.#all<Bare>(`${INFO} AND ${VISIBLE}`, { person, owner: Number(owner) }).map((secret) => ({
      ...secret,
      usages: usages.get(secret.id) ?? [],
    }));
  }

  isVisible(secretId: string, person: string, owner: boolean): boolean {
    const sql = `SELECT 1 FROM secrets s
                 WHERE s.workspace_id = @workspace AND s.id = @secretId AND s.deleted IS NULL AND ${VISIBLE}`;
    return this.#value(sql, { secretId, person, owner: Number(owner) }) !== undefined;
  }

  addSecret(secret: {
    key: string;
    name: string;
    description: string | null;
    owner: string | null;
    actor: string;
  }): string {
    const secretId = id('sec');
    this.#run(
      `INSERT INTO secrets (id, workspace_id, scope, owner_user_id, key, name, description, created_by, created,
                            updated)
       VALUES (@secretId, @workspace, iif(@owner IS NULL, 'workspace', 'user'), @owner, @key, @name, @description,
               @actor, @time, @time)`,
      { ...secret, secretId, time: now() },
    );
    return secretId;
  }

  setTexts(secretId: string, name: string, description: string | null): void {
    this.#run(
      'UPDATE secrets SET name = @name, description = @description, updated = @time WHERE id = @secretId',
      {
        secretId,
        name,
        description,
        time: now(),
      },
    );
  }

  markUsed(secretId: string): void {
    this.#run('UPDATE secrets SET last_used = @time WHERE id = @secretId', { secretId, time: now() });
  }

  /** Deletes all values of a secret and marks it as deleted. */
  revoke(secretId: string): void {
    const params = { secretId, time: now() };
    this.#run(
      `UPDATE secret_versions SET status = 'revoked', revoked = @time, material = '{}'
       WHERE secret_id = @secretId`,
      params,
    );
    this.#run('UPDATE secrets SET deleted = @time, updated = @time WHERE id = @secretId', params);
  }

  secretsOf(person: string): string[] {
    return this.#all<{ id: string }>(
      `SELECT id FROM secrets
       WHERE workspace_id = @workspace AND scope = 'user' AND owner_user_id = @person AND deleted IS NULL`,
      { person },
    ).map((secret) => secret.id);
  }

  // Values.

  /** Returns the encrypted value of a version, unless it is revoked. */
  material(secretId: string, version: number): string | undefined {
    return this.#value<string>(
      `SELECT material FROM secret_versions
       WHERE secret_id = @secretId AND version = @version AND status <> 'revoked'`,
      { secretId, version },
    );
  }

  /** Returns the current encrypted values of the workspace, and of one person or (null) of all people. */
  currentMaterials(person: string | null): string[] {
    return this.#all<{ material: string }>(
      `SELECT v.material FROM secrets s
       JOIN secret_versions v ON v.secret_id = s.id AND v.version = s.current_version AND v.status = 'current'
       WHERE s.workspace_id = @workspace AND s.deleted IS NULL
         AND (s.scope = 'workspace' OR @person IS NULL OR s.owner_user_id = @person)
       ORDER BY s.rowid`,
      { person },
    ).map((row) => row.material);
  }

  addVersion(secretId: string, value: VersionRow, actor: string): void {
    this.#run(
      `INSERT INTO secret_versions (id, secret_id, version, material, fingerprint, hint, created_by, created)
       VALUES (@id, @secretId, @version, @material, @fingerprint, @hint, @actor, @time)`,
      { ...value, id: id('sev'), secretId, actor, time: now() },
    );
  }

  /** Call before adding a new current version. Deletes the values of versions up to `dropUpTo`. */
  rotate(secretId: string, version: number, dropUpTo: number): void {
    const params = { secretId, version, dropUpTo, time: now() };
    this.#run(
      `UPDATE secret_versions SET status = 'superseded' WHERE secret_id = @secretId AND status = 'current'`,
      params,
    );
    this.#run(
      `UPDATE secrets SET current_version = @version, rotated = @time, updated = @time WHERE id = @secretId`,
      params,
    );
    this.#run('DELETE FROM secret_versions WHERE secret_id = @secretId AND version <= @dropUpTo', params);
  }

  // Bindings.

  usages(secretId: string): SecretUsage[] {
    return this.#all<SecretUsage & { secretId: string }>(
      `${USAGES} AND b.secret_id = @secretId ORDER BY b.rowid`,
      { secretId },
    ).map(({ secretId: _, ...usage }) => usage);
  }

  binding(target: Target, path: string): { secretId: string; versionChoice: string } | null {
    const [binding] = this.#all<{ secretId: string; versionChoice: string }>(
      `SELECT secret_id AS secretId, version_choice AS versionChoice FROM secret_bindings
       WHERE workspace_id = @workspace AND target_type = @type AND target_id = @target AND path = @path`,
      { type: target.type, target: target.id, path },
    );
    return binding ?? null;
  }

  bind(secretId: string, target: Target, path: string, versionChoice: string, required: boolean): void {
    this.#run(
      `INSERT INTO secret_bindings (id, workspace_id, secret_id, target_type, target_id, path, version_choice,
                                    required, created)
       VALUES (@id, @workspace, @secretId, @type, @target, @path, @versionChoice, @required, @time)
       ON CONFLICT (workspace_id, target_type, target_id, path) DO UPDATE SET
         secret_id = excluded.secret_id, version_choice = excluded.version_choice, required = excluded.required`,
      {
        id: id('sbi'),
        secretId,
        type: target.type,
        target: target.id,
        path,
        versionChoice,
        required: Number(required),
        time: now(),
      },
    );
  }

  /** Removes the target's binding at this path, or all its bindings if `path` is null. */
  unbind(target: Target, path: string | null): void {
    this.#run(
      `DELETE FROM secret_bindings
       WHERE workspace_id = @workspace AND target_type = @type AND target_id = @target
         AND (@path IS NULL OR path = @path)`,
      { type: target.type, target: target.id, path },
    );
  }

  unbindSecret(secretId: string): void {
    this.#run('DELETE FROM secret_bindings WHERE secret_id = @secretId', { secretId });
  }

  /**
   * Moves the bindings of one system target to another. Paths that the other target has already bound are not moved.
   */
  renameSystemTarget(from: string, to: string): void {
    this.#run(
      `UPDATE OR IGNORE secret_bindings SET target_id = @to
       WHERE workspace_id = @workspace AND target_type = 'system' AND target_id = @from`,
      { from, to },
    );
  }

  // Access log and audit

  /** Returns the recorded accesses, newest first. */
  accesses(secretId: string | null, limit: number): SecretAccess[] {
    return this.#all<SecretAccess>(
      `${ACCESSES} ${secretId === null ? '' : 'AND secret_id = @secretId'}
       ORDER BY ${secretId === null ? '' : 'time DESC,'} rowid DESC LIMIT @limit`,
      { secretId, limit },
    );
  }

  /**
   * Returns the accesses to web logins at one domain. The consumer is a literal in the SQL text, so that SQLite can use
   * the partial index.
   */
  webLoginAccesses(userId: string, domain: string, limit: number): SecretAccess[] {
    return this.#all<SecretAccess>(
      `${ACCESSES} AND consumer_id = '${WEB_LOGIN_CONSUMER}' AND user_id = @userId AND path = @path
       ORDER BY rowid DESC LIMIT @limit`,
      { userId, path: WEB_LOGIN_TARGET + domain, limit },
    );
  }

  addAccess(access: AccessRow): void {
    this.#run(
      `INSERT INTO secret_accesses (id, workspace_id, secret_id, version, actor_type, actor_id, consumer_type,
                                    consumer_id, path, run_id, agent_id, task_id, result, error, time, user_id)
       VALUES (@id, @workspace, @secretId, @version, @actorType, @actorId, @consumerType, @consumerId, @path, @runId,
               @agentId, @taskId, @result, @error, @time, @userId)`,
      { ...access, id: id('sac'), time: now() },
    );
  }

  audit(actor: string, action: string, object: string | null, data: Record<string, string | number>): void {
    this.#run(
      'INSERT INTO audit (id, actor, action, object, time, data) VALUES (@id, @actor, @action, @object, @time, @data)',
      { id: id('aud'), actor: whoActs(actor), action, object, time: now(), data: JSON.stringify(data) },
    );
  }

  #all<Row>(sql: string, params: Params = {}): Row[] {
    return statement<Row>(this.#db, sql).all({ ...params, workspace: this.#workspace });
  }

  #value<Value>(sql: string, params: Params): Value | undefined {
    return valueStatement<Value>(this.#db, sql).get({ ...params, workspace: this.#workspace });
  }

  #run(sql: string, params: Params): void {
    statement(this.#db, sql).run({ ...params, workspace: this.#workspace });
  }
}
