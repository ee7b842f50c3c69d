/*
 * Tests the store's agent methods: creating and archiving, privacy, the index of agent files, the
 * status and computer use that each person sees, and session resets. Each test gets a fresh store
 * with three people, the owner, Mia and Tom, and many tests compare what these people get for the
 * same agent. States that are awkward to reach through the store are written with SQL, and the
 * reads that follow must already see them.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, describe, expect, test } from 'vitest';
import { statement, valueStatement } from '../statements.ts';
import type { AgentConfig } from './agents.ts';
import type { Store } from './index.ts';
import { putMessage, testAgent, testRound, testStore, testTask } from './testing.ts';

let store: Store;
let mia: string;
let tom: string;

beforeEach(() => {
  store = testStore();
  mia = store.addUser('Mia');
  tom = store.addUser('Tom');
});

/**
 * `rowid` gives the order of insertion. Comparing the whole list also reveals entries that should
 * not have been written.
 */
const audited = (): unknown[] => valueStatement(store.db, 'SELECT action FROM audit ORDER BY rowid').all();

/**
 * The result follows the order of `store.users()`: the owner comes first, and a person who is
 * added later comes last.
 */
const peopleWithChat = (agent: string): string[] =>
  store.users().flatMap((user) => (store.chatForAgent(agent, user.id) ? [user.id] : []));

describe('creating', () => {
  test('gives a chat to everybody who may see the agent', () => {
    // `createAgent` accepts `private` only together with a person. None is given here, so the
    // agent is shared and gets three chats.
    const { agent, chat } = testAgent(store, { visibility: 'private' });
    expect(agent).toMatchObject({
      visibility: 'norv',
      ownerUserId: null,
      status: 'sleeping',
      model: 'sonnet',
    });
    expect(chat).toMatchObject({ type: 'direct', title: 'Ada', agentId: agent.id, userId: OWNER_ID });
    expect(peopleWithChat(agent.id)).toEqual([OWNER_ID, mia, tom]);

    const own = testAgent(store, { name: 'Bo', visibility: 'private', incognito: true }, mia);
    expect(own.agent).toMatchObject({ visibility: 'private', ownerUserId: mia, incognito: true });
    expect(own.chat.userId).toBe(mia);
    expect(peopleWithChat(own.agent.id)).toEqual([mia]);
    expect(store.privateAgentsOf(mia)).toEqual([own.agent]);
    // There is one entry per agent, although four chats were created: three for the shared agent
    // and one for Mia's.
    expect(audited()).toEqual(['agent.created', 'agent.created']);
  });

  test('takes the colours in turn, counting archived agents', () => {
    const colors = Array.from({ length: 9 }, (_, i) => {
      const { agent } = testAgent(store, { name: `A${i}` });
      // If archived agents were not counted, the count would be 0 each time and all nine agents
      // would get the first colour.
      store.archiveAgent(agent.id);
      return agent.color;
    });
    expect(new Set(colors).size).toBe(8);
    // The ninth agent finds 8 rows, and 8 % 8 = 0 leads back to the first of the eight colours.
    expect(colors[8]).toBe('#7c5cff');
    expect(testAgent(store, { color: '#123456' }).agent.color).toBe('#123456');
  });

  test('leaves nothing behind when it fails', () => {
    testAgent(store, { slug: 'ada' });
    const chats = store.chats(null).length;
    // The INSERT of the agent already fails on the slug, before `createAgent` reaches the chats
    // and the audit entry.
    expect(() => testAgent(store, { slug: 'ada' })).toThrow('UNIQUE');
    expect(store.agents()).toHaveLength(1);
    expect(store.chats(null)).toHaveLength(chats);
  });
});

test('an archived agent frees its folder name and comes back with its chats', () => {
  const { agent, chat } = testAgent(store, { slug: 'ada' });
  store.setAgentStatus(agent.id, 'working');
  store.archiveAgent(agent.id);
  expect(store.agents()).toEqual([]);
  expect(store.archived(agent.id)).not.toBeNull();
  // Archiving sets the slug to NULL, and `toAgent` then returns the id in its place. The same
  // UPDATE resets the status from `working`.
  expect(store.agent(agent.id)).toMatchObject({ slug: agent.id, status: 'sleeping' });
  expect(store.chats(OWNER_ID).map(({ id }) => id)).not.toContain(chat.id);

  // This person joins while the agent is archived. `reactivateAgent` only clears the archive time
  // and sets the slug, so `ensureDirectChats` has to run after it to complete the chats.
  const joined = store.addUser('Neu');
  store.reactivateAgent(agent.id, 'ada-2');
  store.ensureDirectChats(agent.id);
  expect(store.agent(agent.id)?.slug).toBe('ada-2');
  expect(store.chats(OWNER_ID).map(({ id }) => id)).toContain(chat.id);
  expect(peopleWithChat(agent.id)).toEqual([OWNER_ID, mia, tom, joined]);
});

describe('privacy', () => {
  test('is refused while other people chat, work or share a round with the agent', () => {
    const { agent } = testAgent(store);
    // The owner and Tom already have chats with the agent, but a chat without messages is no
    // obstacle.
    expect(store.privateBlockers(agent.id, mia)).toEqual([]);

    const tomsChat = store.chatForAgent(agent.id, tom)!.id;
    putMessage(store, tomsChat, { author: 'system', text: 'Hallo' });
    // The round is Mia's own, yet it blocks her, because the query also looks for other people who
    // take part and have not been removed.
    const round = testRound(store, mia, [tom]);
    statement(store.db, "INSERT INTO group_members (chat_id, agent_id, joined) VALUES (?, ?, '1')").run(
      round,
      agent.id,
    );
    store.db.exec(`
      INSERT INTO projects (id, workspace_id, slug, name, path, created, updated)
      SELECT 'prj_1', id, 'p', 'P', 'projects/p', '1', '1' FROM workspaces
    `);
    statement(store.db, "INSERT INTO project_agents VALUES ('prj_1', ?, 'member')").run(agent.id);
    const task = testTask(store, agent.id, tomsChat);

    // `privateBlockers` filters a fixed list, so the reasons keep this order, and `all[1]` below
    // is the round.
    const all = [
      'hat schon mit anderen Menschen geschrieben',
      'ist in einer Runde mit anderen Menschen',
      'hat eine Rolle in einem Projekt',
      'arbeitet noch für andere Menschen (Aufträge, Routinen oder Vorhaben)',
    ];
    expect(store.privateBlockers(agent.id, mia)).toEqual(all);

    // The query for tasks doesn't check whether the chat is marked as deleted, so the task must be
    // finished as well as the chat deleted.
    statement(store.db, "UPDATE tasks SET status = 'done' WHERE id = ?").run(task);
    store.setRoundPerson(round, tom, false);
    store.db.exec('DELETE FROM project_agents');
    store.deleteChat(tomsChat);
    expect(store.privateBlockers(agent.id, mia)).toEqual([]);
    // Tom has left the round, but it still blocks him: its chat belongs to Mia, and another
    // person's round is enough.
    expect(store.privateBlockers(agent.id, tom)).toEqual([all[1]]);
  });

  test("deletes other people's empty chats, and sharing creates them again", () => {
    const { agent } = testAgent(store);
    const tomsChat = store.chatForAgent(agent.id, tom)!.id;
    putMessage(store, tomsChat, { text: 'Hallo' });
    store.setAgentVisibility(agent.id, 'private', mia);
    expect(store.agent(agent.id)).toMatchObject({ visibility: 'private', ownerUserId: mia });
    // Only the owner's chat was empty and belonged to somebody else. Tom's has a message, so it
    // stays.
    expect(peopleWithChat(agent.id)).toEqual([mia, tom]);
    // Being the owner doesn't reveal another person's private agent.
    expect(store.agentsFor(OWNER_ID)).toEqual([]);

    store.setAgentVisibility(agent.id, 'norv', null);
    expect(store.agent(agent.id)).toMatchObject({ visibility: 'norv', ownerUserId: null });
    expect(peopleWithChat(agent.id)).toEqual([OWNER_ID, mia, tom]);
    // Sharing skips people who still have a chat, so Tom keeps his old one instead of getting a
    // second.
    expect(store.chatForAgent(agent.id, tom)?.id).toBe(tomsChat);
  });

  test('without a person has no effect', () => {
    const { agent } = testAgent(store);
    // Creates a row that is private but names no person, which `toAgent` reads as shared.
    store.db.exec("UPDATE agents SET visibility = 'private'");
    expect(store.agent(agent.id)).toMatchObject({ visibility: 'norv', ownerUserId: null });
    expect(store.seesAgent(agent.id, tom)).toBe(true);
  });
});

describe('the index', () => {
  // Holds only the required fields, so that storing it shows the defaults of the optional ones.
  const CONFIG: AgentConfig = {
    slug: 'ada',
    name: 'Ada L.',
    role: 'Rechnet viel',
    description: 'Text',
    level: 'L2',
    monthlyBudgetEur: 3,
    harness: 'codex',
    model: 'gpt',
    chatModel: null,
    effort: 'high',
    computer: 'none',
    connectors: ['mail'],
    color: '#000000',
  };

  test('follows the agent file, with its defaults', () => {
    const { agent, chat } = testAgent(store);
    // Storing a config must clear this error: the record expected below takes `configError` from
    // `agent`, which was read before the error was set.
    store.setConfigError(agent.id, 'kaputt');
    const full: AgentConfig = {
      ...CONFIG,
      location: 'mac',
      heartbeat: 'täglich',
      heartbeatBudgetEur: 1,
      taskBudget: false,
      artifactReview: false,
      departmentId: 'dep',
      computerUse: 'see',
      computerUseApps: ['Mail'],
      computerUseDirs: ['~/x'],
      computerUseAutonomy: 'autopilot',
      mascot: '03',
    };
    store.setAgentConfig(agent.id, full);
    expect(store.agent(agent.id)).toEqual({ ...agent, ...full, loginsOf: [OWNER_ID] });
    expect(store.chat(chat.id)?.title).toBe('Ada L.');

    store.setAgentConfig(agent.id, CONFIG);
    // Fields that the second config omits return to their defaults instead of keeping the stored
    // value: `location` goes from `mac` to `server`, `heartbeatBudgetEur` from 1 to 0.25. The
    // expected defaults come from the newly created `agent`, so those in `setAgentConfig` must
    // match what creation leaves in the table.
    expect(store.agent(agent.id)).toEqual({ ...agent, ...CONFIG, loginsOf: [OWNER_ID] });
  });

  test('accepts direct changes of fields only with valid values', () => {
    const { agent, chat } = testAgent(store);
    expect(() => store.updateAgent(agent.id, { name: 'X', level: 'L4' as 'L3' })).toThrow('Ungültige Stufe');
    expect(() => store.updateAgent(agent.id, { connectors: 'mail' as unknown as string[] })).toThrow(
      'connectors muss eine Liste von Namen sein',
    );
    expect(store.updateAgent(agent.id, {})).toEqual(agent);
    expect(store.updateAgent('agt_none', { name: 'X' })).toBeNull();
    // The calls above wrote no entry, because `updateAgent` throws or returns before it opens its
    // transaction.
    expect(audited()).toEqual(['agent.created']);

    // 0 and the empty text are real values: `coalesce` keeps the old value only for NULL. The
    // connectors are trimmed and blank ones dropped, which leaves `mail`.
    const patch = { name: 'Eva', connectors: [' mail ', ' '], monthlyBudgetEur: 0, description: '' };
    expect(store.updateAgent(agent.id, patch)).toMatchObject({ ...patch, connectors: ['mail'] });
    expect(store.chat(chat.id)?.title).toBe('Eva');
    expect(audited()).toEqual(['agent.created', 'agent.changed']);
  });

  test('reads a stored list with invalid JSON as empty', () => {
    const { agent } = testAgent(store);
    // The second value is valid JSON, but an object and not a list. Both are read as empty lists.
    store.db.exec("UPDATE agents SET connectors = '{kaputt', computer_use_apps = '{}'");
    expect(store.agent(agent.id)).toMatchObject({ connectors: [], computerUseApps: [] });
  });
});

test('an agent is shown as waiting only to people who can decide', () => {
  const { agent, chat } = testAgent(store);
  testTask(store, agent.id, chat.id, { status: 'waiting' });
  // This task has no chat and the next one waits for `mac`, so only the first of the three counts
  // as waiting for a person.
  testTask(store, agent.id, null, { status: 'waiting' });
  store.updateTask(testTask(store, agent.id, chat.id, { status: 'waiting' }), { waitsFor: 'mac' });
  expect(store.waitingTasksOf(agent.id)).toHaveLength(1);
  store.setAgentStatus(agent.id, 'waiting');
  const status = (person: string): string => store.agentFor(store.agent(agent.id)!, person).status;
  // No activity has been stored yet, so `agentFor` derives it from the waiting task, with `busy`
  // false. That task is in the owner's chat, which Mia can't see, so she gets `sleeping`.
  expect([status(OWNER_ID), status(mia)]).toEqual(['waiting', 'sleeping']);

  const round = testRound(store, OWNER_ID, [mia, tom], [agent.id]);
  const inRound = { id: testTask(store, agent.id, round, { requestedBy: mia }), chatId: round };
  expect(store.setAgentActivity(agent.id, [inRound], true)).toBe(true);
  // The same task ids and the same `busy` count as no change.
  expect(store.setAgentActivity(agent.id, [inRound], true)).toBe(false);
  // The stored list replaces the derived one, so the owner's own task no longer counts. All three
  // see the round, but only Mia, who requested the task, can decide; the others get `working`
  // because `busy` is true.
  expect([status(OWNER_ID), status(mia), status(tom)]).toEqual(['working', 'waiting', 'working']);

  store.setAgentStatus(agent.id, 'blocked');
  // Only `waiting` is adapted to the person. Other statuses are shown as they are stored.
  expect(status(tom)).toBe('blocked');
});

describe('computer use', () => {
  test('starts off for a member, whatever the owner allowed', () => {
    const { agent } = testAgent(store);
    store.db.exec(`UPDATE agents SET computer_use = 'full', computer_use_apps = '["Mail"]',
      computer_use_dirs = '["~/x"]', computer_use_autonomy = 'autopilot'`);
    const full = store.agent(agent.id)!;
    // The budget fields are blanked even for the owner, who otherwise sees the agent's own
    // computer-use settings.
    expect(store.agentFor(full, OWNER_ID)).toEqual({ ...full, monthlyBudgetEur: 0, taskBudget: false });
    expect(store.agentFor(full, mia)).toMatchObject({
      computerUse: 'off',
      computerUseApps: [],
      computerUseDirs: [],
      computerUseAutonomy: 'careful',
    });

    store.setComputerUse(agent.id, mia, { level: 'see', apps: ['Notizen'] });
    // A partial change keeps the rest: the level and the apps from the call before must survive.
    store.setComputerUse(agent.id, mia, { autonomy: 'independent' });
    expect(store.computerUseFor(full, mia)).toEqual({
      level: 'see',
      apps: ['Notizen'],
      dirs: [],
      autonomy: 'independent',
    });
    expect(store.computerUseFor(full, tom).level).toBe('off');
  });

  test('is armed for those who allow it to an agent that they see and that is not archived', () => {
    const { agent } = testAgent(store);
    const armed = () => [OWNER_ID, mia, tom].map((person) => store.computerUseArmed(person));
    // This leaves the owner unarmed, because the owner's permission is the agent's own
    // `computer_use` column, which the UPDATE below sets.
    store.setComputerUse(agent.id, OWNER_ID, { level: 'full' });
    store.setComputerUse('agt_none', mia, { level: 'full' });
    expect(armed()).toEqual([false, false, false]);
    store.setComputerUse(agent.id, mia, { level: 'see' });
    expect(armed()).toEqual([false, true, false]);
    store.db.prepare("UPDATE agents SET computer_use = 'see'").run();
    expect(armed()).toEqual([true, true, false]);
    store.setAgentVisibility(agent.id, 'private', OWNER_ID);
    // Mia allowed the agent to use her computer, but she no longer sees it, so her permission has
    // no effect.
    expect(armed()).toEqual([true, false, false]);
    store.archiveAgent(agent.id);
    expect(armed()).toEqual([false, false, false]);
  });

  test('is deleted with the person, and other grants stay', () => {
    const { agent } = testAgent(store);
    store.setComputerUse(agent.id, mia, { level: 'see' });
    store.setComputerUse(agent.id, tom, { level: 'see' });
    const grant = statement(store.db, "INSERT INTO agent_grants VALUES (?, ?, '', '1')");
    // In LIKE, `_` matches any single character. Unless it is escaped, the pattern for Mia's id
    // would also match this one and delete a grant that isn't hers.
    const lookalike = mia.replace('_', 'x');
    for (const key of ['Bash', `@${mia}|mcp__apps__x`, `@${tom}|mcp__apps__x`, `@${lookalike}|y`]) {
      grant.run(agent.id, key);
    }
    store.forgetPersonalAccess(mia);
    expect(valueStatement(store.db, 'SELECT user_id FROM agent_computer_use').all()).toEqual([tom]);
    expect(valueStatement(store.db, 'SELECT key FROM agent_grants ORDER BY rowid').all()).toEqual([
      'Bash',
      `@${tom}|mcp__apps__x`,
      `@${lookalike}|y`,
    ]);
  });
});

test("resetting an agent's sessions covers all its chats and tasks", () => {
  const { agent, chat } = testAgent(store, { id: CEO_ID });
  const other = testAgent(store, { name: 'Bo' }).chat;
  // This task has no chat, so the reset can find it only through its `agent_id`.
  const task = testTask(store, agent.id, null);
  for (const each of [chat, other]) store.setSessionRef(each.id, 'ref');
  statement(store.db, "UPDATE tasks SET session_ref = 'ref'").run();
  store.resetSessions(agent.id);
  expect([store.sessionRef(chat.id), store.sessionRef(other.id)]).toEqual([null, 'ref']);
  // Null proves that the task still exists with an empty column; for a missing row, `get` would
  // return undefined and the check would fail.
  expect(valueStatement(store.db, 'SELECT session_ref FROM tasks WHERE id = ?').get(task)).toBeNull();
});
