import { randomUUID } from 'node:crypto';
import { fields, parseJson } from '@norv/shared/json';
import { OWNER_ID } from '@norv/shared/people';
import type { Chat } from '@norv/shared/records/chat';
import type { Workspace } from '@norv/shared/records/state';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { maskTexts } from '#base/masking.ts';
import type { Lookup } from '../lookup-cache.ts';
import { statement, valueStatement } from '../statements.ts';
import { afterCommit, type NotPromise, tx } from '../tx.ts';
import type { Store } from './index.ts';

/** A new record id: the prefix and 60 random bits. */
export function id(prefix: string): string {
  return `${prefix}_${randomUUID().replaceAll('-', '').slice(0, 16)}`;
}

export function now(): Timestamp {
  return new Date().toISOString();
}

/** The first instant of a calendar month, in the time zone of this machine. */
export function monthStart(at = new Date()): Date {
  return new Date(at.getFullYear(), at.getMonth(), 1);
}

/** "YYYY-MM" in the time zone of this machine: the key of what happens once a month. */
export function monthKey(at = new Date()): string {
  return `${at.getFullYear()}-${String(at.getMonth() + 1).padStart(2, '0')}`;
}

/** The folder of a project on another device, which is stored as `<device id>:<path>`. */
export function devicePath(row: { device_id: string | null; path: string }): string {
  const prefix = `${row.device_id}:`;
  return row.device_id && row.path.startsWith(prefix) ? row.path.slice(prefix.length) : row.path;
}

/** The equals sign may be URL-encoded, once or twice, or escaped in JSON, as often as it is nested. */
const SIGNATURE_NAME = 'X-Amz-Signature(?:=|%3D|%253D|\\\\+u003d)';
const SIGNATURE = new RegExp(`(${SIGNATURE_NAME})([0-9a-f]{64})(?![0-9a-f])`, 'gi');
const REDACTED_SIGNATURE = new RegExp(`${SIGNATURE_NAME}…`, 'i');

/** Takes the signatures that `own` knows out of signed URLs; those of other services stay. */
export function redactSignatures(text: string, own: (signature: string) => boolean): string {
  return text.replace(SIGNATURE, (whole, name: string, signature: string) =>
    own(signature.toLowerCase()) ? `${name}…` : whole,
  );
}

export function hasRedactedSignature(text: string): boolean {
  return REDACTED_SIGNATURE.test(text);
}

/** How often something happened on a day, for caps that a restart must not reset. */
export function dayCount(store: Store, key: string, day: string): number {
  const entry = fields(parseJson(store.readHeartbeat(key)?.value));
  const count = entry.day === day ? Number(entry.count) : 0;
  return Number.isFinite(count) ? count : 0;
}

export function setDayCount(store: Store, key: string, day: string, count: number): void {
  store.writeHeartbeat(key, JSON.stringify({ day, count }));
}

const RESTARTED = 'Neustart von norvd';

/** Settings are read many times in each turn. */
export const HEARTBEAT_ENTRY: Lookup<{ value: string | null; time: Timestamp } | null> = {
  name: 'heartbeat',
  table: 'heartbeat',
  keyOf: (row) => `${row}.key`,
  read: (db, key) =>
    statement<{ value: string | null; time: Timestamp }>(
      db,
      'SELECT value, time FROM heartbeat WHERE key = ?',
    ).get(key) ?? null,
};

/** What all domains rest on: cleaning what agents write, start-up, the key-value table, the audit log. */
export const core = {
  /** Runs `fn` as a whole or not at all. It joins a transaction that is open already. */
  transaction<T extends NotPromise>(this: Store, fn: () => T): T {
    return tx(this.db, fn);
  },

  /** Runs `callback` once the open transaction has committed, or at once without one. A rollback discards it. */
  afterCommit(this: Store, callback: () => void): void {
    afterCommit(this.db, callback);
  },

  /**
   * The person whose vault values are masked in a row of this task, chat or run. '' is nobody: then only the
   * workforce's values are masked. So it is in a round that several people read, where masking the values of
   * one would let another test whether a guess is that person's secret.
   */
  maskUser(
    this: Store,
    of: { taskId?: string | null; chatId?: string | null; runId?: string | null },
  ): string {
    const chat = of.chatId ?? this.taskChat(of.taskId ?? null) ?? this.runChat(of.runId ?? null);
    if (this.sharedRound(chat)) return '';
    if (of.taskId) return this.taskOwner(of.taskId);
    return this.chatOwner(chat) ?? '';
  },

  /** The text without the vault values of the person and of the workforce. */
  mask(this: Store, text: string, person: string | null): string {
    return this.secretMask ? this.secretMask(text, person) : text;
  },

  /** The text without signatures that the daemon issued itself. */
  redactSignature(this: Store, text: string): string {
    return redactSignatures(text, this.ownSignature);
  },

  /** The JSON text of a value from an agent, each text in it without signatures and vault values. */
  maskedJson(this: Store, value: unknown, person: string | null): string {
    return JSON.stringify(maskTexts(value, (text) => this.mask(this.redactSignature(text), person)));
  },

  /** Makes sure of workspace, main chat and owner. On a database that has them it changes nothing. */
  bootstrap(this: Store): { workspace: Workspace; norvChat: Chat } {
    return tx(this.db, () => {
      const workspace = this.workspaces()[0] ?? { id: id('ws'), name: 'Privat' };
      statement(this.db, 'INSERT INTO workspaces (id, name) VALUES (@id, @name) ON CONFLICT DO NOTHING').run({
        ...workspace,
      });

      const mainChat = valueStatement<string>(
        this.db,
        "SELECT id FROM chats WHERE workspace_id = ? AND type = 'norv' ORDER BY rowid LIMIT 1",
      );
      if (!mainChat.get(workspace.id)) {
        statement(
          this.db,
          `INSERT INTO chats (id, workspace_id, type, title, created, updated)
           VALUES (@id, @workspace, 'norv', 'Norvd', @now, @now)`,
        ).run({ id: id('chat'), workspace: workspace.id, now: now() });
      }

      statement(
        this.db,
        "INSERT INTO users (id, role, created) VALUES (?, 'owner', ?) ON CONFLICT DO NOTHING",
      ).run(OWNER_ID, now());

      const norvChat = this.chat(mainChat.get(workspace.id) ?? '');
      if (!norvChat) throw new Error('The main chat is missing');
      return { workspace, norvChat };
    });
  },

  /** Closes what the last process left half done. The number of runs that were cut off. */
  recoverAfterRestart(this: Store): number {
    return tx(this.db, () => {
      const time = now();
      const runs = statement(
        this.db,
        "UPDATE runs SET status = 'cancelled', error = ?, ended = ? WHERE status = 'running'",
      ).run(RESTARTED, time);
      // The slots of active routines stay: the tick gives them a notice or another attempt.
      statement(
        this.db,
        `UPDATE routine_runs SET status = 'error', reason = ?, ended = ?, incidental = 1
         WHERE status = 'running' AND routine_id IN (SELECT id FROM routines WHERE status <> 'active')`,
      ).run(RESTARTED, time);
      statement(this.db, "UPDATE messages SET status = 'cancelled' WHERE status = 'streaming'").run();
      // A task that waits for a person still does.
      statement(
        this.db,
        `UPDATE agents SET status = CASE
           WHEN EXISTS (SELECT 1 FROM tasks WHERE agent_id = agents.id AND status = 'waiting' AND chat_id IS NOT NULL)
           THEN 'waiting' ELSE 'sleeping' END
         WHERE status IN ('working', 'waiting')`,
      ).run();
      return runs.changes;
    });
  },

  workspaces(this: Store): Workspace[] {
    return statement<Workspace>(this.db, 'SELECT id, name FROM workspaces ORDER BY rowid').all();
  },

  /**
   * An entry of the key-value table, which holds settings and small records under prefixed keys. Some families
   * use the mere presence of a key as a flag: its value is null then.
   */
  readHeartbeat(this: Store, key: string): { value: string | null; time: Timestamp } | null {
    const entry = this.heartbeatEntries.get(key);
    return entry && { ...entry };
  },

  /** The entries `agent:…` and `unanswered:…` of all agents, by key. */
  agentHeartbeats(this: Store): Map<string, { value: string | null; time: Timestamp }> {
    const rows = statement<{ key: string; value: string | null; time: Timestamp }>(
      this.db,
      `SELECT key, value, time FROM heartbeat
       WHERE (key > 'agent:' AND key < 'agent;') OR (key > 'unanswered:' AND key < 'unanswered;')`,
    ).all();
    return new Map(rows.map((row) => [row.key, row]));
  },

  heartbeatKeys(this: Store, prefix: string): string[] {
    const sql = 'SELECT key FROM heartbeat WHERE key >= @prefix AND key < @prefix || char(0x10FFFF)';
    return statement<{ key: string }>(this.db, sql)
      .all({ prefix })
      .map(({ key }) => key);
  },

  writeHeartbeat(this: Store, key: string, value: string | null = null, time: Timestamp = now()): void {
    statement(
      this.db,
      `INSERT INTO heartbeat (key, value, time) VALUES (?, ?, ?)
       ON CONFLICT (key) DO UPDATE SET value = excluded.value, time = excluded.time`,
    ).run(key, value, time);
  },

  deleteHeartbeat(this: Store, key: string): void {
    statement(this.db, 'DELETE FROM heartbeat WHERE key = ?').run(key);
  },

  /**
   * Notes who did what to which record. Actions are dotted lower case. A `user` in the data names the person
   * whose vault values are masked in it.
   */
  audit(
    this: Store,
    actor: string,
    action: string,
    object: string | null,
    data?: unknown,
    time: Timestamp = now(),
  ): void {
    statement(
      this.db,
      'INSERT INTO audit (id, actor, action, object, time, data) VALUES (?, ?, ?, ?, ?, ?)',
    ).run(
      id('aud'),
      actor,
      action,
      object,
      time,
      data === undefined ? null : this.maskedJson(data, userOf(data)),
    );
  },
};

function userOf(data: unknown): string {
  const user = typeof data === 'object' && data !== null && 'user' in data ? data.user : null;
  return typeof user === 'string' ? user : '';
}
