/** The tables of web logins and their unlocks, in one workspace. */

import { parseTexts } from '@norv/shared/json';
import type { WebLogin } from '@norv/shared/web-logins/records';
import type { DB } from '#db/open.ts';
import { type SqlValue, statement } from '#db/statements.ts';
import { now } from '#db/store/core.ts';

/** A stored entry. Its person's id and its secret id must never leave the service. */
export interface Entry extends WebLogin {
  ownerUserId: string;
  secretId: string;
}

type Row = Omit<Entry, 'extraHosts' | 'agentIds'> & { extraHosts: string; agentIds: string };
type Params = Readonly<Record<string, SqlValue>>;

const SELECT = `
  SELECT id, owner_user_id AS ownerUserId, domain, extra_hosts AS extraHosts, login_url AS loginUrl, username, level,
         secret_id AS secretId, last_used AS lastUsed, created, updated,
         (SELECT json_group_array(a.agent_id ORDER BY a.created, a.rowid) FROM web_login_agents a
          WHERE a.login_id = l.id) AS agentIds
  FROM web_logins l WHERE workspace_id = @workspace`;

/** Reads and writes the tables. Call methods that write more than one row inside a transaction. */
export class Entries {
  readonly #db: DB;
  readonly #workspace: string;

  constructor(db: DB, workspace: string) {
    this.#db = db;
    this.#workspace = workspace;
  }

  byId(id: string): Entry | undefined {
    return this.#select('id = @id', { id })[0];
  }

  /** The entries of one person, or of all people if `userId` is null, ordered by domain. */
  of(userId: string | null): Entry[] {
    return this.#select('(@userId IS NULL OR owner_user_id = @userId)', { userId });
  }

  unlockedFor(agentId: string): Entry[] {
    return this.#select('id IN (SELECT login_id FROM web_login_agents WHERE agent_id = @agentId)', {
      agentId,
    });
  }

  insert({ agentIds, extraHosts, ...entry }: Entry): void {
    this.#run(
      `INSERT INTO web_logins (id, workspace_id, owner_user_id, domain, extra_hosts, login_url, username, level,
                               secret_id, last_used, created, updated)
       VALUES (@id, @workspace, @ownerUserId, @domain, @extraHosts, @loginUrl, @username, @level, @secretId,
               @lastUsed, @created, @updated)`,
      { ...entry, extraHosts: JSON.stringify(extraHosts) },
    );
    this.setUnlocks(entry.id, agentIds, entry.created);
  }

  /** Writes the changeable fields, except for the unlocks, and sets `updated`. */
  update({ id, username, level, extraHosts, loginUrl }: Entry): void {
    this.#run(
      `UPDATE web_logins SET username = @username, level = @level, extra_hosts = @extraHosts, login_url = @loginUrl,
                             updated = @time
       WHERE id = @id`,
      { id, username, level, extraHosts: JSON.stringify(extraHosts), loginUrl, time: now() },
    );
  }

  setUnlocks(id: string, agentIds: readonly string[], time = now()): void {
    this.#run('DELETE FROM web_login_agents WHERE login_id = @id', { id });
    this.#run(
      `INSERT INTO web_login_agents (login_id, agent_id, created)
       SELECT @id, value, @time FROM json_each(@agentIds) ORDER BY key`,
      { id, time, agentIds: JSON.stringify(agentIds) },
    );
  }

  removeUnlock(id: string, agentId: string): void {
    this.#run('DELETE FROM web_login_agents WHERE login_id = @id AND agent_id = @agentId', { id, agentId });
  }

  markUsed(id: string): void {
    this.#run('UPDATE web_logins SET last_used = @time WHERE id = @id', { id, time: now() });
  }

  /** Deletes an entry. A foreign key deletes its unlocks, too. */
  delete(id: string): void {
    this.#run('DELETE FROM web_logins WHERE id = @id', { id });
  }

  #select(condition: string, params: Params): Entry[] {
    return statement<Row>(this.#db, `${SELECT} AND ${condition} ORDER BY domain`)
      .all({ ...params, workspace: this.#workspace })
      .map((row) => ({ ...row, extraHosts: parseTexts(row.extraHosts), agentIds: parseTexts(row.agentIds) }));
  }

  #run(sql: string, params: Params): void {
    statement(this.#db, sql).run({ ...params, workspace: this.#workspace });
  }
}
