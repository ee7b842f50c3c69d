import { fields, listOf, parseJson } from '@norv/shared/json';
import type { Chat, ChatPurpose } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import {
  GROUP_LIMITS,
  type GroupInfo,
  type GroupLimits,
  type GroupMember,
  type GroupRole,
  type GroupSummary,
  type GroupWork,
} from '@norv/shared/records/round';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isUserId, OWNER_ID } from '@norv/shared/team/people';
import { memoize } from '#base/async/memoize.ts';
import { type SqlValue, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { CARD_IS_OPEN, CARD_IS_SUMMARY, cardField } from './card-sql.ts';
import { id, now } from './core.ts';
import { lastBooking } from './costs.ts';
import { DISMISSED, type GroupCycle } from './cycles.ts';
import type { Store } from './index.ts';
import { changeRow } from './rows.ts';
import { agentLabel, userLabel, userName } from './user-names.ts';

export interface NewGroup {
  /** The id that the page has given to the round. By default, it gets a new one. */
  id?: string | undefined;
  title: string;
  /** The ids of the agents. */
  memberIds: readonly string[];
  leadId: string | null;
  /** The person who owns the round. */
  userId: string;
  /** "dm" marks the direct conversation of two people. */
  purpose?: Extract<ChatPurpose, 'dm'> | null;
  /** Other people besides the owner. */
  peopleIds?: readonly string[];
  projectId?: string | null;
}

/** An agent's own harness session in a round, and the last message that the agent has read there. */
export interface GroupSession {
  sessionRef: string | null;
  systemHash: string | null;
  readUntil: string | null;
}

/**
 * Rounds with their agents, settings and state. `people.ts` has the operations for their people, and `cycles.ts` those
 * for their passes.
 */
export const rounds = {
  createGroup(this: Store, workspaceId: string, values: NewGroup): Chat {
    const chatId = values.id ?? id('chat');
    // One transaction, so that a conversation of two people never exists without the second one.
    tx(this.db, () => {
      statement(
        this.db,
        `INSERT INTO chats (id, workspace_id, type, title, lead_id, user_id, purpose, project_id, created, updated)
         VALUES (@chatId, @workspaceId, 'group', @title, @leadId, @userId, @purpose, @projectId, @now, @now)`,
      ).run({
        chatId,
        workspaceId,
        title: values.title,
        leadId: values.leadId,
        userId: values.userId,
        purpose: values.purpose ?? null,
        projectId: values.projectId ?? null,
        now: now(),
      });
      for (const agent of values.memberIds) {
        this.addGroupMember(chatId, agent, agent === values.leadId ? 'lead' : 'member');
      }
      for (const person of values.peopleIds ?? []) this.setRoundPerson(chatId, person, true);
    });
    const chat = this.chat(chatId);
    if (!chat) throw new Error('The new round is missing');
    return chat;
  },

  /** The direct conversation of two people, whoever of them started it. */
  findDm(this: Store, person: string, other: string): string | null {
    return (
      valueStatement<string>(
        this.db,
        `SELECT c.id FROM chats c JOIN group_people p ON p.chat_id = c.id AND p.removed IS NULL
         WHERE c.type = 'group' AND c.purpose = 'dm' AND c.deleted IS NULL
           AND (c.user_id, p.user_id) IN (VALUES (@person, @other), (@other, @person))
         ORDER BY c.created, c.rowid LIMIT 1`,
      ).get({ person, other }) ?? null
    );
  },

  /** The agents of a round, the lead first and the others in the order in which they joined. */
  groupMembers(this: Store, round: string): GroupMember[] {
    return membersOf(this, [round]).get(round) ?? [];
  },

  /** Adds an agent. One that comes back keeps its session, and stays muted if it was. */
  addGroupMember(this: Store, round: string, agent: string, role: GroupRole = 'member'): void {
    statement(
      this.db,
      `INSERT INTO group_members (chat_id, agent_id, role, joined) VALUES (?, ?, ?, ?)
       ON CONFLICT (chat_id, agent_id) DO UPDATE SET role = excluded.role, removed = NULL`,
    ).run(round, agent, role, now());
  },

  removeGroupMember(this: Store, round: string, agent: string): void {
    tx(this.db, () => {
      statement(
        this.db,
        'UPDATE group_members SET removed = ? WHERE chat_id = ? AND agent_id = ? AND removed IS NULL',
      ).run(now(), round, agent);
      statement(this.db, 'UPDATE chats SET lead_id = NULL WHERE id = ? AND lead_id = ?').run(round, agent);
    });
  },

  setGroupMuted(this: Store, round: string, agent: string, muted: boolean): void {
    const sql = 'UPDATE group_members SET muted = ? WHERE chat_id = ? AND agent_id = ?';
    statement(this.db, sql).run(muted ? 1 : 0, round, agent);
  },

  setGroupLead(this: Store, round: string, agent: string | null): void {
    tx(this.db, () => {
      statement(
        this.db,
        "UPDATE group_members SET role = CASE WHEN agent_id = ? THEN 'lead' ELSE 'member' END WHERE chat_id = ?",
      ).run(agent, round);
      changeRow(this.db, 'chats', round, { lead_id: agent });
    });
  },

  /** Makes one of the round's people its owner. The owner so far becomes an ordinary member. */
  setRoundOwner(this: Store, round: string, person: string): void {
    const before = this.chatOwner(round);
    if (before === null || before === person) return;
    tx(this.db, () => {
      // Old messages without a writer were written by the owner of that time.
      statement(
        this.db,
        `UPDATE messages SET user_id = ? WHERE chat_id = ? AND author = 'human' AND coalesce(user_id, '') = ''`,
      ).run(before, round);
      changeRow(this.db, 'chats', round, { user_id: person });
      this.chatKeys.delete(round);
      this.setRoundPerson(round, person, false);
      this.setRoundPerson(round, before, true);
    });
    // The costs of a round count for its owner.
    this.monthCosts = null;
  },

  /** The rounds that belong to a person, without direct messages. */
  ownRounds(this: Store, person: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE type = 'group' AND user_id = ? AND purpose IS NOT 'dm' AND deleted IS NULL ORDER BY rowid`,
    ).all(person);
  },

  setChatTitle(this: Store, chat: string, title: string): void {
    changeRow(this.db, 'chats', chat, { title });
  },

  /** When an agent joined a round, and when it left. Null if it was never a member. */
  groupMembership(
    this: Store,
    round: string,
    agent: string,
  ): { joined: Timestamp; removed: Timestamp | null } | null {
    return (
      statement<{ joined: Timestamp; removed: Timestamp | null }>(
        this.db,
        'SELECT joined, removed FROM group_members WHERE chat_id = ? AND agent_id = ?',
      ).get(round, agent) ?? null
    );
  },

  groupIdsForAgent(this: Store, agent: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT m.chat_id FROM group_members m JOIN chats c ON c.id = m.chat_id
       WHERE m.agent_id = ? AND m.removed IS NULL AND c.deleted IS NULL ORDER BY c.rowid`,
    ).all(agent);
  },

  groupLimits(this: Store, round: string): GroupLimits {
    return toLimits(groupSettings(this, round));
  },

  setGroupLimits(this: Store, round: string, { maxPosts, maxCostEur, maxPingPong }: GroupLimits): void {
    patchGroupSettings(this, round, { maxPosts, maxCostEur, maxPingPong });
  },

  groupWork(this: Store, round: string): GroupWork {
    return toWork(groupSettings(this, round));
  },

  /** Missing fields keep their values; null clears a field. */
  setGroupWork(this: Store, round: string, patch: Partial<GroupWork>): void {
    patchGroupSettings(this, round, patch);
  },

  /** The rounds in mode `work`, which pursue a goal on their own. */
  workRounds(this: Store): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE type = 'group' AND deleted IS NULL AND group_limits LIKE '%"mode":"work"%' ORDER BY rowid`,
    )
      .all()
      .filter((round) => this.groupWork(round).mode === 'work');
  },

  /** The costs of a round and its tasks since a time, in euros. */
  roundCostSince(this: Store, round: string, since: Timestamp): number {
    return (
      valueStatement<number | null>(
        this.db,
        `SELECT sum(k.eur) FROM runs r CROSS JOIN costs k ON k.run_id = r.id
         WHERE r.start >= @since
           AND (r.chat_id = @round OR r.task_id IN (SELECT id FROM tasks WHERE chat_id = @round))`,
      ).get({ round, since }) ?? 0
    );
  },

  groupSession(this: Store, round: string, agent: string): GroupSession {
    const session = statement<GroupSession>(
      this.db,
      `SELECT session_ref AS sessionRef, system_hash AS systemHash, read_until AS readUntil
       FROM group_sessions WHERE chat_id = ? AND agent_id = ?`,
    ).get(round, agent);
    return session ?? { sessionRef: null, systemHash: null, readUntil: null };
  },

  /** The newest message that an agent of the round has read. Null if none has read any. */
  newestReadInRound(this: Store, round: string): string | null {
    const sql = `SELECT m.id FROM group_sessions s CROSS JOIN messages m ON m.id = s.read_until
       WHERE s.chat_id = ? ORDER BY m.created DESC, m.rowid DESC LIMIT 1`;
    return valueStatement<string>(this.db, sql).get(round) ?? null;
  },

  /** Missing fields keep their values; null clears a field. */
  setGroupSession(this: Store, round: string, agent: string, patch: Partial<GroupSession>): void {
    const before = this.groupSession(round, agent);
    const { sessionRef = before.sessionRef, systemHash = before.systemHash } = patch;
    const { readUntil = before.readUntil } = patch;
    statement(
      this.db,
      `INSERT INTO group_sessions (chat_id, agent_id, session_ref, system_hash, read_until) VALUES (?, ?, ?, ?, ?)
       ON CONFLICT (chat_id, agent_id) DO UPDATE SET session_ref = excluded.session_ref,
         system_hash = excluded.system_hash, read_until = excluded.read_until`,
    ).run(round, agent, sessionRef, systemHash, readUntil);
  },

  /** Makes every agent start a new session with its next post, for which it reads the history again. */
  resetGroupSessions(this: Store, round: string): void {
    statement(
      this.db,
      'UPDATE group_sessions SET session_ref = NULL, system_hash = NULL, read_until = NULL WHERE chat_id = ?',
    ).run(round);
  },

  /** Stores a message's mentions and the pass to which it belongs. Missing fields keep their values. */
  setMessageGroup(
    this: Store,
    message: string,
    { mentions, cycleId }: { mentions?: readonly string[]; cycleId?: string | null },
  ): void {
    changeRow(this.db, 'messages', message, {
      mentions: mentions && (mentions.length > 0 ? JSON.stringify(mentions) : null),
      cycle_id: cycleId,
    });
  },

  lastGroupSummary(this: Store, round: string): Message | null {
    const message = valueStatement<string>(
      this.db,
      `SELECT id FROM messages WHERE chat_id = ? AND ${CARD_IS_SUMMARY} ORDER BY created DESC, rowid DESC LIMIT 1`,
    ).get(round);
    return message ? this.message(message) : null;
  },

  /** The open cards of a round that ask whether to continue it. */
  openGroupPauseCards(this: Store, round: string): Message[] {
    // The unary plus keeps SQLite from reading the whole round through an index: there are few open cards.
    return valueStatement<string>(
      this.db,
      `SELECT id FROM messages
       WHERE +chat_id = ? AND ${CARD_IS_OPEN} AND ${cardField('status')} = 'open'
         AND ${cardField('type')} = 'group-paused'
       ORDER BY created`,
    )
      .all(round)
      .flatMap((message) => this.message(message) ?? []);
  },

  /** The agents that wrote the newest messages, once per message, newest first. */
  recentAgentIds(this: Store, chat: string, limit = 20): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT agent_id FROM messages WHERE chat_id = ? AND author = 'agent' AND agent_id IS NOT NULL
       ORDER BY created DESC, rowid DESC LIMIT ?`,
    ).all(chat, limit);
  },

  /** The last message of an agent that mentions anyone. It has the question for which the round waits. */
  lastQuestion(this: Store, round: string): { agentId: string | null; mentions: string } | undefined {
    return statement<{ agentId: string | null; mentions: string }>(
      this.db,
      `SELECT agent_id AS agentId, mentions FROM messages
       WHERE chat_id = ? AND author = 'agent' AND mentions IS NOT NULL
       ORDER BY created DESC, rowid DESC LIMIT 1`,
    ).get(round);
  },

  /**
   * The agent whose question the message may answer, because its author has written nothing else since then, and nobody
   * has dismissed the question. Agents also name people to tell them something, which needs no answer.
   */
  askerBefore(this: Store, { id, chatId, userId }: Message): string | null {
    const asker = valueStatement<string>(
      this.db,
      `SELECT question.agent_id FROM messages AS question JOIN group_cycles AS pass ON pass.id = question.cycle_id
       WHERE question.chat_id = :chatId AND question.author = 'agent' AND instr(question.mentions, :person) > 0
         AND instr(question.text, '?') > 0
         AND pass.end_reason IS NOT :dismissed
         AND question.created >= coalesce((
           SELECT created FROM messages WHERE chat_id = :chatId AND user_id = :person AND id <> :id
           ORDER BY created DESC LIMIT 1
         ), '')
       ORDER BY question.created DESC, question.rowid DESC LIMIT 1`,
    ).get({ chatId, person: userId ?? OWNER_ID, id, dismissed: DISMISSED });
    return asker ?? null;
  },

  /**
   * The people mentioned in the last question. The round waits for them, but never for agents. If all of them have left,
   * it waits for the owner.
   */
  waitingFor(this: Store, round: string, owner: string): string[] {
    const people = new Set<string>();
    for (const name of listOf(parseJson(this.lastQuestion(round)?.mentions))) {
      if (name === 'human') people.add(owner);
      else if (typeof name === 'string' && isUserId(name)) people.add(name);
    }
    if (people.size === 0) return [];
    const others = this.roundPeople(round);
    const present = [...people].filter((person) => person === owner || others.has(person));
    return present.length > 0 ? present : [owner];
  },

  /** The states of rounds, by chat. Tolerates unreadable stored data, because every list of chats calls this. */
  groupInfos(
    this: Store,
    rounds: readonly { id: string; userId: string; leadId: string | null }[],
  ): Map<string, GroupInfo> {
    if (rounds.length === 0) return new Map();
    const ids = rounds.map(({ id }) => id);
    const states = new Map(statesOf(this, ids).map((state) => [state.id, state]));
    const members = membersOf(this, ids);
    const former = formerOf(this, rounds);
    const costs = memberCosts(this, ids);
    const nameOf = memoize((person) => userName(this, person));
    return new Map(
      rounds.map(({ id, userId, leadId }): [string, GroupInfo] => {
        const state = states.get(id);
        const status = state?.status && state.status !== 'stopped' ? state.status : 'idle';
        const settings = toSettings(state?.settings);
        const { mode, goal, budgetEur, deadline, workStartedAt } = toWork(settings);
        const info: GroupInfo = {
          leadId,
          members: members.get(id) ?? [],
          people: this.groupPeople(id, userId, nameOf),
          ...(former.has(id) && { former: former.get(id) }),
          ...(status === 'waiting' && { waitingFor: this.waitingFor(id, userId) }),
          limits: toLimits(settings),
          status,
          posts: state?.posts ?? 0,
          costEur: state?.costEur ?? 0,
          postBase: state?.postBase ?? 0,
          costBase: state?.costBase ?? 0,
          memberCosts: { ...costs.get(id) },
          mode,
          goal,
          ...(mode === 'work' && {
            work: {
              budgetEur,
              deadline,
              startedAt: workStartedAt,
              costEur: workStartedAt ? this.roundCostSince(id, workStartedAt) : 0,
            },
          }),
          summary: state ? toSummary(state) : null,
        };
        return [id, info];
      }),
    );
  },
};

interface RoundState {
  id: string;
  settings: string | null;
  /** The state of the last pass; null if there was none. */
  status: GroupCycle['status'] | null;
  posts: number | null;
  costEur: number | null;
  postBase: number | null;
  costBase: number | null;
  /** The last summary; null if there is none. */
  summaryId: string | null;
  summaryCreated: Timestamp | null;
  summary: unknown;
}

function statesOf(store: Store, rounds: readonly string[]): RoundState[] {
  return statement<RoundState>(
    store.db,
    `SELECT c.id, c.group_limits AS settings, y.status, y.posts, y.cost_eur AS costEur, y.post_base AS postBase,
       y.cost_base AS costBase, m.id AS summaryId, m.created AS summaryCreated, ${cardField('text')} AS summary
     FROM json_each(?) round CROSS JOIN chats c ON c.id = round.value
     LEFT JOIN group_cycles y ON y.rowid = (
       SELECT rowid FROM group_cycles WHERE chat_id = c.id ORDER BY created DESC, rowid DESC LIMIT 1
     )
     LEFT JOIN messages m ON m.rowid = (
       SELECT rowid FROM messages WHERE chat_id = c.id AND ${CARD_IS_SUMMARY}
       ORDER BY created DESC, rowid DESC LIMIT 1
     )`,
  ).all(JSON.stringify(rounds));
}

function membersOf(store: Store, rounds: readonly string[]): Map<string, GroupMember[]> {
  const members = new Map<string, GroupMember[]>(rounds.map((round) => [round, []]));
  const rows = statement<{ round: string; agentId: string; role: GroupRole; muted: number }>(
    store.db,
    `SELECT chat_id AS round, agent_id AS agentId, role, muted FROM group_members
     WHERE chat_id IN (SELECT value FROM json_each(?)) AND removed IS NULL
     ORDER BY role = 'lead' DESC, joined, rowid`,
  ).all(JSON.stringify(rounds));
  for (const { round, muted, ...member } of rows) members.get(round)?.push({ ...member, muted: muted === 1 });
  return members;
}

/** The names of people and agents who were in a round and are not any more, by round. Missing where there are none. */
function formerOf(
  store: Store,
  rounds: readonly { id: string; userId: string }[],
): Map<string, Record<string, string>> {
  const left = statement<{ round: string; who: string }>(
    store.db,
    `SELECT chat_id AS round, agent_id AS who FROM group_members
     WHERE removed IS NOT NULL AND chat_id IN (SELECT value FROM json_each(@rounds))
     UNION ALL
     SELECT chat_id, user_id FROM group_people
     WHERE (removed IS NOT NULL OR user_id IN (SELECT id FROM users WHERE removed IS NOT NULL))
       AND chat_id IN (SELECT value FROM json_each(@rounds))`,
  ).all({ rounds: JSON.stringify(rounds.map(({ id }) => id)) });
  // A direct message stays with the person who began it, even if they have left the team.
  const owners = rounds.filter(({ userId }) => !store.peopleById.get(userId));
  const former = new Map<string, Record<string, string>>();
  for (const { round, who } of [...left, ...owners.map(({ id, userId }) => ({ round: id, who: userId }))]) {
    const name = isUserId(who) ? userLabel(store, who) : agentLabel(store, who);
    former.set(round, { ...former.get(round), [who]: name });
  }
  return former;
}

/**
 * The costs of each agent in euros, by round. Agents without costs are missing. The sums are cached, and each call adds
 * only the bookings that are new since the last one.
 */
export function memberCosts(
  store: Store,
  rounds: readonly string[],
): ReadonlyMap<string, Record<string, number>> {
  // Don't use the cache inside a transaction: its bookings may be rolled back.
  const known = store.db.inTransaction ? { last: 0, perRound: new Map() } : store.roundCosts;
  const { perRound } = known;
  const last = lastBooking(store);
  if (perRound.size > 0 && known.last < last) {
    addCosts(store, perRound, 'costs k CROSS JOIN runs r ON r.id = k.run_id WHERE k.rowid > ?', known.last);
  }
  known.last = last;

  const missing = rounds.filter((round) => !perRound.has(round));
  if (missing.length === 0) return perRound;
  for (const round of missing) perRound.set(round, {});
  // `CROSS JOIN` makes SQLite go from the rounds' runs to their costs. It could otherwise read the whole table of
  // costs.
  const ofRounds = `json_each(?) round CROSS JOIN runs r ON r.chat_id = round.value
    CROSS JOIN costs k ON k.run_id = r.id WHERE true`;
  addCosts(store, perRound, ofRounds, JSON.stringify(missing));
  return perRound;
}

function addCosts(
  store: Store,
  perRound: ReadonlyMap<string, Record<string, number>>,
  bookings: string,
  param: SqlValue,
): void {
  const rows = statement<{ round: string; agent: string; eur: number }>(
    store.db,
    `SELECT r.chat_id AS round, r.agent_id AS agent, sum(k.eur) AS eur FROM ${bookings}
     AND r.agent_id IS NOT NULL GROUP BY r.chat_id, r.agent_id`,
  ).all(param);
  for (const { round, agent, eur } of rows) {
    const costs = perRound.get(round);
    if (costs) costs[agent] = (costs[agent] ?? 0) + eur;
  }
}

function toSummary({ summary, summaryId, summaryCreated }: RoundState): GroupSummary | null {
  if (summaryId === null || summaryCreated === null || typeof summary !== 'string') return null;
  return { text: summary, created: summaryCreated, messageId: summaryId };
}

/** Limits and work settings are stored together in one JSON object. */
type GroupSettings = Partial<Record<keyof GroupLimits | keyof GroupWork, unknown>>;

function groupSettings(store: Store, round: string): GroupSettings {
  const sql = 'SELECT group_limits FROM chats WHERE id = ?';
  return toSettings(valueStatement<string | null>(store.db, sql).get(round));
}

function toSettings(stored: string | null | undefined): GroupSettings {
  return fields(parseJson(stored));
}

function patchGroupSettings(store: Store, round: string, patch: GroupSettings): void {
  const settings = Object.entries({ ...groupSettings(store, round), ...patch });
  const kept = settings.filter(([, value]) => value !== null && value !== undefined);
  changeRow(store.db, 'chats', round, { group_limits: JSON.stringify(Object.fromEntries(kept)) });
}

function toLimits(settings: GroupSettings): GroupLimits {
  const limit = (name: keyof GroupLimits): number => {
    const value = settings[name];
    return typeof value === 'number' && Number.isFinite(value) ? value : GROUP_LIMITS[name];
  };
  return {
    maxPosts: limit('maxPosts'),
    maxCostEur: limit('maxCostEur'),
    maxPingPong: limit('maxPingPong'),
  };
}

function toWork(settings: GroupSettings): GroupWork {
  const text = (value: unknown): string | null => (typeof value === 'string' && value !== '' ? value : null);
  const { budgetEur } = settings;
  return {
    mode: settings.mode === 'work' ? 'work' : 'talk',
    goal: text(settings.goal),
    budgetEur: typeof budgetEur === 'number' && budgetEur > 0 ? budgetEur : null,
    deadline: text(settings.deadline),
    workStartedAt: text(settings.workStartedAt),
  };
}
