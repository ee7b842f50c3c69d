import { randomUUID } from 'node:crypto';
import { fields, listOf, parseJson, textOf } from '@norv/shared/json';
import type { Chat } from '@norv/shared/records/chat';
import type { Workspace } from '@norv/shared/records/state';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { OWNER_ID } from '@norv/shared/team/people';
import { whoActs } from '#base/acting-person.ts';
import { mapTexts, maskTexts } from '#base/masking.ts';
import { berlin, berlinDay, berlinTimestamp } from '#base/time/berlin-time.ts';
import type { Lookup } from '../lookup-cache.ts';
import { statement, valueStatement } from '../statements.ts';
import { afterCommit, type NotPromise, tx } from '../tx.ts';
import { CARD_IS_OPEN, cardField } from './card-sql.ts';
import type { Store } from './index.ts';

/** A new record id: the prefix and 60 random bits. */
export function id(prefix: string): string {
  return `${prefix}_${randomUUID().replaceAll('-', '').slice(0, 16)}`;
}

export function now(): Timestamp {
  return new Date().toISOString();
}

/**
 * The calendar month in Berlin: its first moment, and that of the next month. Sums need both bounds, because a clock
 * that was ahead leaves bookings in months to come.
 */
export function monthOf(at = new Date()): { since: Timestamp; until: Timestamp } {
  const { year, month } = berlin(at);
  return {
    since: berlinTimestamp(year, month, 1, 0, 0).toISOString(),
    until: berlinTimestamp(year, month + 1, 1, 0, 0).toISOString(),
  };
}

/** The month in Berlin as "YYYY-MM", as a key for monthly jobs. */
export function monthKey(at = new Date()): string {
  return berlinDay(at).slice(0, 7);
}

/** The path of a project's folder on its device. It is stored as `<device id>:<path>`. */
export function devicePath(row: { device_id: string | null; path: string }): string {
  const prefix = `${row.device_id}:`;
  return row.device_id && row.path.startsWith(prefix) ? row.path.slice(prefix.length) : row.path;
}

/** The equals sign may be URL-encoded once or twice, or escaped in JSON that is nested any number of times. */
const SIGNATURE_NAME = 'X-Amz-Signature(?:=|%3D|%253D|\\\\+u003d)';
const SIGNATURE = new RegExp(`(${SIGNATURE_NAME})([0-9a-f]{64})(?![0-9a-f])`, 'gi');
const REDACTED_SIGNATURE = new RegExp(`${SIGNATURE_NAME}…`, 'i');
const SIGNATURE_OR_GAP = new RegExp(`(${SIGNATURE_NAME})([0-9a-f]{64}(?![0-9a-f])|…)`, 'gi');

/** Removes from signed URLs those signatures that `own` recognises. Signatures of other services stay. */
export function redactSignatures(text: string, own: (signature: string) => boolean): string {
  return text.replace(SIGNATURE, (whole, name: string, signature: string) =>
    own(signature.toLowerCase()) ? `${name}…` : whole,
  );
}

/**
 * Puts the removed signatures back into the texts of a JSON value, for links that `original` has as well. A link that a
 * person has changed stays invalid.
 */
export function restoreSignatures(value: unknown, original: unknown): unknown {
  const signatures = new Map<string, string>();
  changeSignatures(original, (link, signature) => {
    signatures.set(link, signature);
    return signature;
  });
  return changeSignatures(value, (link, signature) =>
    signature === '…' ? (signatures.get(link) ?? signature) : signature,
  );
}

/** Changes the signatures in the texts of a JSON value. `link` is the link up to its signature. */
function changeSignatures(value: unknown, change: (link: string, signature: string) => string): unknown {
  return mapTexts(value, (text) => {
    let start = 0;
    return text.replace(SIGNATURE_OR_GAP, (found, name: string, signature: string, index: number) => {
      const before = text.slice(start, index);
      start = index + found.length;
      const link = before.slice(Math.max(0, before.lastIndexOf('http'))) + name;
      return name + change(link, signature);
    });
  });
}

export function hasRedactedSignature(text: string): boolean {
  return REDACTED_SIGNATURE.test(text);
}

/** How often something has happened on a day. The count is stored, so that a restart does not reset daily limits. */
export function dayCount(store: Store, key: string, day: string): number {
  const entry = fields(parseJson(store.readSetting(key)?.value));
  const count = entry.day === day ? Number(entry.count) : 0;
  return Number.isFinite(count) ? count : 0;
}

export function setDayCount(store: Store, key: string, day: string, count: number): void {
  store.writeSetting(key, JSON.stringify({ day, count }));
}

/** The stored reason of work that a restart interrupted. Messages read it to explain a cut-off answer. */
export const RESTARTED = 'Neustart von norvd';

/** Holds the ids of the answers that a restart has cut off, until the memory has archived them. */
export const CUT_OFF_KEY = 'memory:cut-off';

/** The SQL condition for a task that waits for a person. Others name in `waits_for` what they wait for. */
export const WAITS_FOR_PERSON = "status = 'waiting' AND waits_for IS NULL AND chat_id IS NOT NULL";

/** Cached, because each turn reads settings many times. */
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

/** Operations that all other domains use: masking, start-up, the key-value table and the audit log. */
export const core = {
  /** Runs `fn` in one transaction, or as part of the open one. */
  transaction<T extends NotPromise>(this: Store, fn: () => T): T {
    return tx(this.db, fn);
  },

  /** Runs `callback` once the open transaction has committed, or at once without one. A rollback discards it. */
  afterCommit(this: Store, callback: () => void): void {
    afterCommit(this.db, callback);
  },

  /**
   * The person whose vault values are masked in a row of this task, chat or run. '' means that only the values of the
   * whole workforce are masked. That applies to a round with several people: masking one person's values there would
   * let the others test guesses of that person's secrets.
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

  /** Masks the vault values of the person and of the workforce in a text. */
  mask(this: Store, text: string, person: string | null): string {
    return this.secretMask ? this.secretMask(text, person) : text;
  },

  /** Removes the signatures of the daemon's own signed URLs from a text. */
  redactSignature(this: Store, text: string): string {
    return redactSignatures(text, this.ownSignature);
  },

  /** Removes signatures and vault values from all texts of a JSON value from an agent. */
  maskedValue(this: Store, value: unknown, person: string | null): unknown {
    return maskTexts(value, (text) => this.mask(this.redactSignature(text), person));
  },

  /** Converts a value from an agent to JSON without signatures and vault values. */
  maskedJson(this: Store, value: unknown, person: string | null): string {
    return JSON.stringify(this.maskedValue(value, person));
  },

  /** Creates workspace, main chat and owner if they are missing. */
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

  /** Marks work that the previous process did not finish as interrupted. Returns the number of interrupted runs. */
  recoverAfterRestart(this: Store): number {
    return tx(this.db, () => {
      const time = now();
      const runs = statement(
        this.db,
        "UPDATE runs SET status = 'cancelled', error = ?, ended = ? WHERE status = 'running'",
      ).run(RESTARTED, time);
      // Runs of active routines are not closed here: the heartbeat repeats or reports them.
      statement(
        this.db,
        `UPDATE routine_runs SET status = 'error', reason = ?, ended = ?, incidental = 1
         WHERE status = 'running' AND routine_id IN (SELECT id FROM routines WHERE status <> 'active')`,
      ).run(RESTARTED, time);
      // An answer that waits for a card of its own is complete, as after a wait that has timed out: the decision starts
      // the next turn.
      const cutOff = valueStatement<string>(
        this.db,
        `UPDATE messages AS answer SET status = CASE WHEN EXISTS (
           SELECT 1 FROM messages
           WHERE chat_id = answer.chat_id AND created >= answer.created AND agent_id = answer.agent_id
             AND task_id IS NULL AND ${CARD_IS_OPEN} AND ${cardField('type')} IN ('approval', 'takeover')
         ) THEN 'done' ELSE 'cancelled' END
         WHERE status = 'streaming' RETURNING id`,
      ).all();
      const earlier = listOf(parseJson(this.readSetting(CUT_OFF_KEY)?.value));
      if (cutOff.length > 0) this.writeSetting(CUT_OFF_KEY, JSON.stringify([...earlier, ...cutOff]));
      // A task that waits for a person still waits after a restart, and so does its agent.
      statement(
        this.db,
        `UPDATE agents SET status = CASE
           WHEN EXISTS (SELECT 1 FROM tasks WHERE agent_id = agents.id AND ${WAITS_FOR_PERSON})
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
   * Reads the key-value table, which holds settings and small records under prefixed keys. Some keys have no value
   * (null) and serve as flags by existing.
   */
  readSetting(this: Store, key: string): { value: string | null; time: Timestamp } | null {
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

  writeSetting(this: Store, key: string, value: string | null = null, time: Timestamp = now()): void {
    statement(
      this.db,
      `INSERT INTO heartbeat (key, value, time) VALUES (?, ?, ?)
       ON CONFLICT (key) DO UPDATE SET value = excluded.value, time = excluded.time`,
    ).run(key, value, time);
  },

  deleteSetting(this: Store, key: string): void {
    statement(this.db, 'DELETE FROM heartbeat WHERE key = ?').run(key);
  },

  /**
   * Writes an entry of the audit log: who did what to which record. The actor "human"
   * stands for the person whose request is being answered. Actions are lower-case words joined by dots. `user`
   * in the data names the person whose vault values are masked in it.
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
      whoActs(actor),
      action,
      object,
      time,
      data === undefined ? null : this.maskedJson(data, userOf(data)),
    );
  },
};

function userOf(data: unknown): string {
  const user = typeof data === 'object' && data !== null && 'user' in data ? data.user : null;
  return textOf(user);
}
