import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { GroupPerson } from '@norv/shared/records/round';
import type { User } from '@norv/shared/records/state';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isOwner, isUserId, OWNER_ID, type Principal } from '@norv/shared/team/people';
import { canRead, readersOf } from '@norv/shared/team/readers';
import type { Lookup } from '../lookup-cache.ts';
import { arrayStatement, type SqlParams, statement, valueStatement } from '../statements.ts';
import { id, now } from './core.ts';
import { cardDeciders, taskDecider, taskOfCard } from './deciders.ts';
import type { Store } from './index.ts';
import { userName } from './user-names.ts';

export interface Colleague extends Pick<Agent, 'id' | 'name' | 'role'> {
  incognito: 0 | 1;
  /** The only person who sees the agent; null for a shared one. */
  privateTo: string | null;
}

/** The people of a round besides its owner, in the order in which they joined. */
export interface RoundMemberships {
  people: ReadonlySet<string>;
  /** When each of them joined, by person. */
  joined: ReadonlyMap<string, Timestamp>;
}

export type Person = Pick<User, 'id' | 'name' | 'role' | 'created'>;

/** The device id of a node that was not paired: the desktop app on the daemon's own machine. */
const LOCAL_DEVICE = 'local';

/*
 * Conditions for lists, so that they filter before their limit. They say the same as the operations below. For
 * a row without a chat they may be NULL instead of false: don't negate them, and where a chat may be missing
 * write `chat_id IS NULL OR chat_id NOT IN`.
 */

/** The chats that are in no list: deleted ones and those of archived agents. */
export const ARCHIVE_CHATS = `(
  SELECT id FROM chats
  WHERE deleted IS NOT NULL OR agent_id IN (SELECT id FROM agents WHERE archived IS NOT NULL)
)`;

/** The rounds that other people own and in which a person takes part. Parameter: the person. */
export const IN_ROUNDS = '(SELECT chat_id FROM group_people WHERE user_id = ? AND removed IS NULL)';

/** Whether a person may see a row, by its column `chat_id`. Parameters: `chatSeesParams`. */
export const CHAT_SEES = (alias: string): string => `(
  (${alias}.chat_id IS NULL AND ?)
  OR EXISTS (
    SELECT 1 FROM chats seen
    WHERE seen.id = ${alias}.chat_id
      AND (seen.user_id = ? OR (seen.type = 'group' AND seen.id IN ${IN_ROUNDS}))
  )
)`;

export function chatSeesParams(person: string): SqlParams {
  return [isOwner(person) ? 1 : 0, person, person];
}

/** The principal of a row's chat, by the same rule as `principalOf`. */
export const CHAT_PRINCIPAL = (alias: string): string => `coalesce(
  (SELECT CASE type WHEN 'group' THEN id ELSE user_id END FROM chats WHERE id = ${alias}.chat_id),
  '${OWNER_ID}'
)`;

/** The tasks `t` that a person may see. Parameters: the person, twice. */
export const TASK_SEES = `(
  coalesce((SELECT user_id FROM chats WHERE id = t.chat_id), '${OWNER_ID}') = ? OR t.chat_id IN ${IN_ROUNDS}
)`;

const SELECT_PEOPLE = 'SELECT id, name, role, created FROM users WHERE removed IS NULL';

/**
 * The agents that prompts list as colleagues, under the only key ''. Without their status, whose frequent changes would
 * clear the cache.
 */
export const COLLEAGUES: Lookup<readonly Colleague[]> = {
  name: 'colleagues',
  table: 'agents',
  keyOf: () => "''",
  columns: ['name', 'role', 'archived', 'visibility', 'owner_user_id', 'incognito'],
  read: (db) =>
    statement<Colleague>(
      db,
      `SELECT id, name, role, incognito, CASE WHEN visibility = 'private' THEN owner_user_id END AS privateTo
       FROM agents WHERE archived IS NULL ORDER BY created, rowid`,
    ).all(),
};

export const PERSON: Lookup<Person | null> = {
  name: 'person',
  table: 'users',
  keyOf: (row) => `${row}.id`,
  read: (db, person) => statement<Person>(db, `${SELECT_PEOPLE} AND id = ?`).get(person) ?? null,
};

/** People, and the rules that decide what each of them may see. */
export const people = {
  /**
   * All people who were not removed, the owner first. The owner's name is not in this table but in the key-value table.
   */
  users(this: Store): Person[] {
    const sql = `${SELECT_PEOPLE} ORDER BY role = 'owner' DESC, created, rowid`;
    return statement<Person>(this.db, sql).all();
  },

  hasMembers(this: Store): boolean {
    const sql = 'SELECT EXISTS (SELECT 1 FROM users WHERE removed IS NULL AND id <> ?)';
    return valueStatement<number>(this.db, sql).get(OWNER_ID) === 1;
  },

  /** Null for an unknown or removed person. */
  user(this: Store, person: string): Person | null {
    const found = this.peopleById.get(person);
    return found && { ...found };
  },

  addUser(this: Store, name: string | null): string {
    const person = id('usr');
    statement(this.db, "INSERT INTO users (id, name, role, created) VALUES (?, ?, 'member', ?)").run(
      person,
      name,
      now(),
    );
    return person;
  },

  renameUser(this: Store, person: string, name: string | null): void {
    statement(this.db, 'UPDATE users SET name = ? WHERE id = ?').run(name, person);
  },

  /** Removes a person. Their chats stay with them, so nobody can see these any more. */
  removeUser(this: Store, person: string): void {
    if (isOwner(person)) throw new Error('Der Besitzer lässt sich nicht entfernen');
    statement(this.db, 'UPDATE users SET removed = ? WHERE id = ? AND removed IS NULL').run(now(), person);
  },

  /** The ids of all people, including removed ones, whose computers still have to be found and deleted. */
  everyUserId(this: Store): string[] {
    return valueStatement<string>(this.db, 'SELECT id FROM users ORDER BY rowid').all();
  },

  /** The people who were removed, with the names that they had. */
  removedUsers(this: Store): Pick<Person, 'id' | 'name'>[] {
    const sql = 'SELECT id, name FROM users WHERE removed IS NOT NULL ORDER BY removed, rowid';
    return statement<Pick<Person, 'id' | 'name'>>(this.db, sql).all();
  },

  /** A person who was removed, with the name that they had. Null for everybody else. */
  removedUser(this: Store, person: string): Pick<Person, 'id' | 'name'> | null {
    const sql = 'SELECT id, name FROM users WHERE id = ? AND removed IS NOT NULL';
    return statement<Pick<Person, 'id' | 'name'>>(this.db, sql).get(person) ?? null;
  },

  /** The person of a paired device; null when it was signed out. */
  deviceUser(this: Store, device: string): string | null {
    if (device === LOCAL_DEVICE) return OWNER_ID;
    const sql = 'SELECT user_id FROM devices WHERE id = ? AND revoked IS NULL';
    return valueStatement<string>(this.db, sql).get(device) ?? null;
  },

  /**
   * Whether the person may see the chat. Without a chat, only the owner may. Deleted and archived chats stay visible to
   * their people.
   */
  canSee(this: Store, chat: string | null, person: string): boolean {
    if (!chat) return isOwner(person);
    const key = chatKey(this, chat);
    if (!key) return false;
    const people = { owner: key.person, ...(key.round && { others: this.roundPeople(chat) }) };
    return canRead(readersOf({ type: 'chat', chat: people }), person);
  },

  /** The person to whom a chat belongs. Null if the chat does not exist. */
  chatOwner(this: Store, chat: string | null): string | null {
    return chatKey(this, chat)?.person ?? null;
  },

  isRound(this: Store, chat: string | null): boolean {
    return chatKey(this, chat)?.round ?? false;
  },

  /** Whether the chat is a round with other people besides its owner. */
  sharedRound(this: Store, chat: string | null): boolean {
    return chat !== null && this.isRound(chat) && this.roundPeople(chat).size > 0;
  },

  principalOf(this: Store, chat: string | null): Principal {
    const key = chatKey(this, chat);
    if (!chat || !key) return OWNER_ID;
    return key.round ? chat : key.person;
  },

  /** Whether a principal may read what belongs to a chat. A round may read only what belongs to itself. */
  inContext(this: Store, chat: string | null, principal: Principal): boolean {
    return isUserId(principal) ? this.canSee(chat, principal) : chat === principal;
  },

  /**
   * Whether records of one chat may be changed from the other. Both must have the same principal; being allowed to see
   * a chat is not enough.
   */
  sameContext(this: Store, a: string | null, b: string | null): boolean {
    return this.principalOf(a) === this.principalOf(b);
  },

  /** The only person who sees a private agent; null for a shared agent. Also works for archived agents. */
  privateTo(this: Store, agent: string): string | null {
    const row = this.agentRows.get(agent);
    return row?.visibility === 'private' ? row.owner_user_id : null;
  },

  /** Whether all people behind the principal may see the agent. Also works for archived agents. */
  seesAgent(this: Store, agent: string | null, principal: Principal): boolean {
    if (agent === null || !this.agentRows.get(agent)) return false;
    const readers = readersOf({ type: 'agent', privateTo: this.privateTo(agent) });
    return peopleBehind(this, principal).every((person) => canRead(readers, person));
  },

  /** The agents that all people behind the principal may see. */
  agentsFor(this: Store, principal: Principal): Agent[] {
    const people = peopleBehind(this, principal);
    return this.agents().filter(
      (agent) => agent.visibility !== 'private' || people.every((person) => person === agent.ownerUserId),
    );
  },

  /**
   * The same agents with only the fields that prompts need. Every turn calls this, and building the whole records would
   * take most of its time.
   */
  colleaguesFor(this: Store, principal: Principal): Pick<Agent, 'id' | 'name' | 'role' | 'incognito'>[] {
    const [first = OWNER_ID, ...others] = peopleBehind(this, principal);
    const alone = others.every((person) => person === first) ? first : null;
    return this.colleagueRows
      .get('')
      .filter(({ privateTo }) => privateTo === null || privateTo === alone)
      .map(({ id, name, role, incognito }) => ({ id, name, role, incognito: incognito === 1 }));
  },

  /** Whether the project exists and the principal may see it. Also works for archived ones. */
  seesProject(this: Store, project: string | null, principal: Principal): boolean {
    const exists = valueStatement<number>(this.db, 'SELECT 1 FROM projects WHERE id = ?').get(project) === 1;
    const readers = readersOf({ type: 'project' });
    return exists && peopleBehind(this, principal).every((person) => canRead(readers, person));
  },

  /**
   * The principal whose app connections may be used. In a round with several people it is the round, because everybody
   * there would see the content of a person's accounts.
   */
  appsPrincipal(this: Store, chat: string | null, person: string): Principal {
    return chat !== null && this.sharedRound(chat) ? chat : person;
  },

  /** The people of a round besides its owner. */
  roundPeople(this: Store, chat: string): ReadonlySet<string> {
    return memberships(this, chat).people;
  },

  /** All people of a round with their names, the owner first. People who have left the team are left out. */
  groupPeople(
    this: Store,
    chat: string,
    owner: string,
    nameOf = (person: string) => userName(this, person),
  ): GroupPerson[] {
    const { joined } = memberships(this, chat);
    const all: GroupPerson[] = [
      { userId: owner, name: nameOf(owner), role: 'owner' },
      ...Array.from(
        joined,
        ([userId, time]): GroupPerson => ({ userId, name: nameOf(userId), role: 'member', joined: time }),
      ),
    ];
    return all.filter(({ userId }) => this.peopleById.get(userId));
  },

  /** The rounds that other people own and in which a person takes part. */
  roundsOf(this: Store, person: string): string[] {
    const sql = 'SELECT chat_id FROM group_people WHERE user_id = ? AND removed IS NULL';
    return valueStatement<string>(this.db, sql).all(person);
  },

  /** The rounds and direct messages that a person shares with others. */
  sharedChatIds(this: Store, person: string): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE type = 'group' AND deleted IS NULL AND (id IN ${IN_ROUNDS} OR user_id = ? AND EXISTS (
         SELECT 1 FROM group_people WHERE chat_id = chats.id AND removed IS NULL
       )) ORDER BY rowid`,
    ).all(person, person);
  },

  /** The people who have left a round, with the time. */
  formerRoundPeople(this: Store, chat: string): ReadonlyMap<string, Timestamp> {
    const sql =
      'SELECT user_id, removed FROM group_people WHERE chat_id = ? AND removed IS NOT NULL ORDER BY rowid';
    return new Map(arrayStatement<[person: string, left: Timestamp]>(this.db, sql).all(chat));
  },

  /**
   * The people who have left a round in which one person remains. Agents there use the remaining person's own apps, so
   * they must do nothing that only the former people have asked for. Empty for other chats.
   */
  peopleWithoutSay(this: Store, chat: string): string[] {
    const owner = this.chatOwner(chat);
    if (this.sharedRound(chat)) return [];
    return [...this.formerRoundPeople(chat).keys()].filter((person) => person !== owner);
  },

  /** Adds a person to a round or removes them. A person who comes back starts a new membership. */
  setRoundPerson(this: Store, chat: string, person: string, on: boolean): void {
    if (on) {
      statement(
        this.db,
        `INSERT INTO group_people (chat_id, user_id, joined) VALUES (?, ?, ?)
         ON CONFLICT (chat_id, user_id) DO UPDATE SET joined = excluded.joined, removed = NULL`,
      ).run(chat, person, now());
    } else {
      statement(
        this.db,
        'UPDATE group_people SET removed = ? WHERE chat_id = ? AND user_id = ? AND removed IS NULL',
      ).run(now(), chat, person);
    }
    this.roundPeopleOf.delete(chat);
  },

  /** The agents of a round, including former ones, whose computers in the round still have to be found and deleted. */
  roundAgentIds(this: Store, chat: string): string[] {
    return valueStatement<string>(this.db, 'SELECT agent_id FROM group_members WHERE chat_id = ?').all(chat);
  },

  /** The rounds of an agent, including those that it has left. */
  agentRoundIds(this: Store, agent: string): string[] {
    return valueStatement<string>(this.db, 'SELECT chat_id FROM group_members WHERE agent_id = ?').all(agent);
  },

  /**
   * The people for whom a message or card is meant. They get the push notification and see the card in their inbox. A
   * card that needs a decision is for those who may decide it, and a system line about a task for the same person as the
   * task's cards.
   */
  addressees(
    this: Store,
    message: Pick<Message, 'chatId' | 'author' | 'taskId' | 'card' | 'mentions' | 'userId'>,
  ): string[] {
    const owner = this.chatOwner(message.chatId) ?? OWNER_ID;
    if (!this.isRound(message.chatId)) return [owner];
    const deciders = cardDeciders(this, message);
    if (deciders) return deciders;

    const task = taskOfCard(message);
    if (task) return [taskDecider(this, message.chatId, task)];

    const { author, card, taskId } = message;
    if (author === 'system' && !card && taskId) return [taskDecider(this, message.chatId, taskId)];
    const everybody = [owner, ...this.roundPeople(message.chatId)].filter((person) =>
      this.peopleById.get(person),
    );
    if (message.author === 'agent') {
      const mentioned = new Set(message.mentions?.map((name) => (name === 'human' ? owner : name)));
      const people = [...mentioned].filter((name) => everybody.includes(name));
      if (people.length > 0) return people;
    }
    if (message.author === 'human') {
      return everybody.filter((person) => person !== (message.userId ?? owner));
    }
    return everybody;
  },

  /**
   * The message with its addressees if it is a card in a round, so that each client knows whether the card waits for its
   * person. All other messages are returned as the same object.
   */
  withAddressees(this: Store, message: Message): Message {
    if (!message.card || !this.isRound(message.chatId)) return message;
    return { ...message, to: this.addressees(message) };
  },
};

function chatKey(store: Store, chat: string | null): { person: string; round: boolean } | null {
  if (!chat) return null;
  const known = store.chatKeys.get(chat);
  if (known) return known;
  const row = statement<{ user_id: string; type: string }>(
    store.db,
    'SELECT user_id, type FROM chats WHERE id = ?',
  ).get(chat);
  if (!row) return null;
  const key = { person: row.user_id, round: row.type === 'group' };
  if (!store.db.inTransaction) store.chatKeys.set(chat, key);
  return key;
}

function memberships(store: Store, chat: string): RoundMemberships {
  const known = store.roundPeopleOf.get(chat);
  if (known) return known;
  const rows = statement<{ userId: string; joined: Timestamp }>(
    store.db,
    `SELECT user_id AS userId, joined FROM group_people WHERE chat_id = ? AND removed IS NULL
     ORDER BY joined, rowid`,
  ).all(chat);
  const joined = new Map(rows.map((row) => [row.userId, row.joined]));
  const found = { people: new Set(joined.keys()), joined };
  // Don't cache inside a transaction: the membership may be rolled back.
  if (!store.db.inTransaction) store.roundPeopleOf.set(chat, found);
  return found;
}

/** The person, or all people of a round. */
function peopleBehind(store: Store, principal: Principal): string[] {
  if (isUserId(principal)) return [principal];
  return [store.chatOwner(principal) ?? OWNER_ID, ...store.roundPeople(principal)];
}
