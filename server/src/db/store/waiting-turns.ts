import { listOf, parseJson } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement } from '../statements.ts';
import type { Store } from './index.ts';

/** The reason why an entry needs a turn of its agent. `rules.ts` in `engine/waiting/` has a row for each. */
export type WaitingCause =
  'message' | 'machine' | 'card' | 'commitment' | 'app' | 'webhook' | 'artifact' | 'trigger';

export interface NewWaitingTurn {
  cause: WaitingCause;
  /** The id of the record that is the cause. */
  ref: string;
  /** Null for the reception, and for work on a live page that no agent may do yet. */
  agentId: string | null;
  /** The chat in which the agent will answer. */
  chatId: string;
  text?: string | null;
  /** The agents that handed the request on. */
  chain?: readonly string[] | null;
  created: Timestamp;
}

export interface WaitingTurn extends NewWaitingTurn {
  /** Entries are started in this order. A number is never used again. */
  nr: number;
  text: string | null;
  chain: readonly string[] | null;
  /** The message into which a failed or interrupted turn has written, and the next one will write. */
  answerId: string | null;
  /** How many turns have begun since one has ended. */
  starts: number;
  /** When the agent began to work on it, from which on it may have acted. */
  begun: Timestamp | null;
  /** When a turn that knew of it has ended. It starts no other one. */
  told: Timestamp | null;
  /** Why it waits, as people have read it. */
  reason: string | null;
}

export interface WaitingFilter {
  cause?: WaitingCause | null;
  ref?: string | null;
  chatId?: string | null;
  agentId?: string | null;
}

type Patch = Partial<
  Pick<WaitingTurn, 'agentId' | 'chatId' | 'text' | 'answerId' | 'starts' | 'begun' | 'told' | 'reason'>
>;

type Row = Omit<WaitingTurn, 'chain'> & { chain: string | null };

const COLUMNS = `nr, cause, ref, agent_id AS agentId, chat_id AS chatId, text, chain, created, answer_id AS answerId,
  starts, begun, told, reason`;

/** The entries of the queue of waiting turns. Only `engine/waiting/` writes here. */
export const waitingTurns = {
  addWaitingTurn(this: Store, { text = null, chain = null, ...values }: NewWaitingTurn): WaitingTurn {
    const row = statement<Row>(
      this.db,
      `INSERT INTO waiting_turns (cause, ref, agent_id, chat_id, text, chain, created)
       VALUES (@cause, @ref, @agentId, @chatId, @text, @chain, @created) RETURNING ${COLUMNS}`,
    ).get({ ...values, text, chain: chain && JSON.stringify(chain) });
    if (!row) throw new Error('The waiting turn is missing');
    return toEntry(row);
  },

  /** The entries that match, oldest first. */
  waitingTurns(
    this: Store,
    { cause = null, ref = null, agentId = null, chatId = null }: WaitingFilter = {},
  ): WaitingTurn[] {
    return statement<Row>(
      this.db,
      `SELECT ${COLUMNS} FROM waiting_turns
       WHERE ${chatId === null ? '@chatId IS NULL' : 'chat_id = @chatId'} AND (@cause IS NULL OR cause = @cause)
         AND (@ref IS NULL OR ref = @ref) AND (@agentId IS NULL OR agent_id = @agentId)
       ORDER BY nr`,
    )
      .all({ cause, ref, agentId, chatId })
      .map(toEntry);
  },

  waitingTurn(this: Store, nr: number): WaitingTurn | null {
    const row = statement<Row>(this.db, `SELECT ${COLUMNS} FROM waiting_turns WHERE nr = ?`).get(nr);
    return row ? toEntry(row) : null;
  },

  /** Missing fields keep their values; null clears a field. */
  updateWaitingTurn(this: Store, nr: number, patch: Patch): void {
    const { agentId, chatId, answerId, ...others } = patch;
    const columns = { agent_id: agentId, chat_id: chatId, answer_id: answerId, ...others };
    const values = Object.fromEntries(
      Object.entries(columns).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])),
    );
    const changes = Object.keys(values).map((name) => `${name} = @${name}`);
    if (changes.length === 0) return;
    const sql = `UPDATE waiting_turns SET ${changes.join(', ')} WHERE nr = @nr`;
    statement(this.db, sql).run({ ...values, nr });
  },

  removeWaitingTurn(this: Store, nr: number): void {
    statement(this.db, 'DELETE FROM waiting_turns WHERE nr = ?').run(nr);
  },
};

function toEntry({ chain, ...row }: Row): WaitingTurn {
  return { ...row, chain: chain === null ? null : listOf(parseJson(chain)).map(String) };
}
