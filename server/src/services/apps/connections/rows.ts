/**
 * The `connections` table of one workspace. Every query is limited to that workspace.
 *
 * Keep in mind:
 * - Read a row for a person with `rows.getFor`, which answers 404 for other people's connections, the owner included.
 */

import type { ConnectionHealth, ConnectionStatus } from '@norv/shared/records/apps';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import type { DB } from '#db/open.ts';
import { statement, valueStatement } from '#db/statements.ts';
import { id, now } from '#db/store/core.ts';

export interface ConnectionRow {
  id: string;
  /** Null for a connection that is shared with everybody. The owner manages those. */
  userId: string | null;
  /** Null for an own server. */
  appId: string | null;
  /** Begins the names of its tools, and therefore never changes. */
  slug: string;
  name: string;
  transport: 'http' | 'stdio';
  config: ConnectionConfig;
  secretRefs: SecretRef[];
  status: ConnectionStatus;
  health: ConnectionHealth;
  healthMessage: string | null;
  healthTime: Timestamp | null;
  created: Timestamp;
  updated: Timestamp;
}

export interface ConnectionConfig {
  /** The address of an own remote server. */
  url?: string;
  auth?: 'oauth';
  /** An own OAuth app. A public client has no secret. */
  oauth?: { clientId: string; clientSecretId: string | null };
  options?: Record<string, boolean | string>;
  stdio?: LocalCommand;
}

/** An own local server. `env` holds only its plain variables; the secret ones are secret references. */
export interface LocalCommand {
  command: string;
  args: string[];
  env: Record<string, string>;
}

/** A vault secret, and the header, variable or query parameter in which the server gets its value. */
export interface SecretRef {
  key: string;
  label: string;
  /** Null while no value is bound. */
  secretId: string | null;
  location: 'header' | 'env' | 'query';
  name: string;
  prefix?: string;
  format?: 'basic';
  optional: boolean;
}

type NewRow = Pick<
  ConnectionRow,
  'userId' | 'appId' | 'slug' | 'name' | 'transport' | 'config' | 'secretRefs'
>;
type RowPatch = Partial<Pick<ConnectionRow, 'userId' | 'name' | 'status' | 'config' | 'secretRefs'>>;
type StoredRow = Omit<ConnectionRow, 'config' | 'secretRefs'> & { config: string; secretRefs: string };

const SELECT = `
  SELECT id, user_id AS userId, app_id AS appId, slug, name, transport, config, secret_refs AS secretRefs, status,
         health, health_message AS healthMessage, health_time AS healthTime, created, updated
  FROM connections WHERE workspace_id = @workspace`;

/** The visibility rule. `@person` may also be a round's chat id, which then sees only the shared connections. */
const SEES = '(user_id IS NULL OR user_id = @person)';

export class ConnectionRows {
  readonly #db: DB;
  readonly #workspace: string;

  constructor(db: DB, workspaceId: string) {
    this.#db = db;
    this.#workspace = workspaceId;
  }

  find(connectionId: string): ConnectionRow | null {
    return this.#select('AND id = @connectionId', { connectionId })[0] ?? null;
  }

  /** Throws 404 for an unknown connection. */
  get(connectionId: string): ConnectionRow {
    return this.find(connectionId) ?? notFound();
  }

  /** Throws 404 for an unknown connection and for one of another person, also towards the owner. */
  getFor(connectionId: string, person: string): ConnectionRow {
    return this.#select(`AND id = @connectionId AND ${SEES}`, { connectionId, person })[0] ?? notFound();
  }

  /** The connections that a person sees, or all without a person, oldest first. */
  list(person?: string | null): ConnectionRow[] {
    return this.#select(`AND (@person IS NULL OR ${SEES}) ORDER BY created, rowid`, {
      person: person ?? null,
    });
  }

  hasSlug(slug: string): boolean {
    const sql = 'SELECT 1 FROM connections WHERE workspace_id = ? AND slug = ?';
    return valueStatement(this.#db, sql).get(this.#workspace, slug) !== undefined;
  }

  /** Inserts an unchecked draft. */
  insert(row: NewRow): ConnectionRow {
    const connectionId = id('app');
    statement(
      this.#db,
      `INSERT INTO connections (id, workspace_id, user_id, app_id, slug, name, transport, config, secret_refs,
                                created, updated)
       VALUES (@id, @workspace, @userId, @appId, @slug, @name, @transport, @config, @secretRefs, @now, @now)`,
    ).run({ ...this.#params(row), id: connectionId });
    return this.get(connectionId);
  }

  /** Writes the given fields and the update time. After a change of the secrets, call `bindingsSync`. */
  update(connectionId: string, patch: RowPatch): ConnectionRow {
    const row = { ...this.get(connectionId), ...patch };
    statement(
      this.#db,
      `UPDATE connections
       SET user_id = @userId, name = @name, status = @status, config = @config, secret_refs = @secretRefs,
           updated = @now
       WHERE workspace_id = @workspace AND id = @id`,
    ).run(this.#params(row));
    return this.get(connectionId);
  }

  /** Stores the message as it is; `Apps.health` cleans it first. Does nothing for an unknown connection. */
  setHealth(connectionId: string, health: ConnectionHealth, message: string | null): void {
    statement(
      this.#db,
      `UPDATE connections SET health = @health, health_message = @message, health_time = @now, updated = @now
       WHERE workspace_id = @workspace AND id = @connectionId`,
    ).run({ workspace: this.#workspace, connectionId, health, message, now: now() });
  }

  /** The connection's tools, enablements and OAuth session row are deleted with it. */
  delete(connectionId: string): void {
    statement(this.#db, 'DELETE FROM connections WHERE workspace_id = ? AND id = ?').run(
      this.#workspace,
      connectionId,
    );
  }

  #select(condition: string, params: Record<string, string | null>): ConnectionRow[] {
    return statement<StoredRow>(this.#db, `${SELECT} ${condition}`)
      .all({ ...params, workspace: this.#workspace })
      .map((row) => ({ ...row, config: JSON.parse(row.config), secretRefs: JSON.parse(row.secretRefs) }));
  }

  #params(row: NewRow) {
    const { config, secretRefs } = row;
    const json = { config: JSON.stringify(config), secretRefs: JSON.stringify(secretRefs) };
    return { ...row, ...json, workspace: this.#workspace, now: now() };
  }
}

function notFound(): never {
  throw new HttpError(404, 'Verbindung nicht gefunden');
}
