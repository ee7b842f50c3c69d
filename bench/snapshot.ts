/*
 * Measures how long it takes to build the owner's snapshot and turn it into JSON, on an in-memory
 * database that holds a year of invented work. The first measurement builds the engine and keeps
 * it in a module variable for the later ones. The clock starts after that, so filling the database
 * counts in no result. Filling runs in order, because chats need agents, and messages and tasks
 * need chats.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/people';
import { openDb } from '../server/src/db/open.ts';
import { statement } from '../server/src/db/statements.ts';
import { Store } from '../server/src/db/store/index.ts';
import { Engine } from '../server/src/engine/index.ts';
import { snapshot } from '../server/src/http/snapshot.ts';
import { MockAdapter } from '../server/src/runtime/mock.ts';
import type { Figure } from './run.ts';

const AGENTS = 200;
const ROUNDS = 100;
const CHATS = 1000;
const MESSAGES = 100_000;
const TASKS = 5000;
const YEAR_MS = 365 * 86_400_000;

let engine: Engine | undefined;

/** What every page asks for first, for the owner of a workforce that has been busy for a year. */
export const snapshotOfYear: Figure = {
  name: 'snapshot',
  times: 25,
  async measure() {
    engine ??= busyEngine();
    const options = { runtimeStatus: () => ({ name: 'mock', ready: true }) };
    const begun = performance.now();
    JSON.stringify(snapshot({ engine, options }, OWNER_ID));
    return performance.now() - begun;
  },
};

function busyEngine(): Engine {
  const store = new Store(openDb(':memory:'));
  const { workspace } = store.bootstrap();
  // One transaction for all rows, since SQLite would otherwise commit each of the several hundred
  // thousand inserts by itself.
  store.transaction(() => fill(store, workspace.id));
  // The engine makes folders for the agents, and commits them.
  const dataDir = mkdtempSync(join(tmpdir(), 'norv-bench-'));
  // The engine is kept until the process ends, so its folder can't be removed after a measurement.
  process.on('exit', () => rmSync(dataDir, { recursive: true, force: true }));
  const cfg = { dataDir, usdEur: 1, conciergeModel: '', defaultModel: '', selfUrl: '', waitMs: 0 };
  return new Engine(store, new MockAdapter(0), cfg, workspace.id);
}

function fill(store: Store, workspace: string): void {
  const mia = store.addUser('Mia');
  const agents = Array.from({ length: AGENTS }, (_, i) => {
    const values = {
      name: `Agent ${i}`,
      role: 'Arbeitet',
      description: '',
      level: 'L1',
      monthlyBudgetEur: 0,
    } as const;
    return store.createAgent(workspace, values).agent.id;
  });
  // Wraps around the list, so any count can be spread over the agents: with 200 of them, 200 gives
  // the first agent again.
  const agent = (i: number) => agents[i % AGENTS] ?? '';
  for (let i = 0; i < ROUNDS; i++) {
    const memberIds = [agent(i), agent(i + 1), agent(i + 2)];
    store.createGroup(workspace, {
      title: 'Runde',
      memberIds,
      leadId: null,
      userId: OWNER_ID,
      peopleIds: [mia],
    });
  }
  // Starts at the number of chats that the owner already has, such as the group chats from above,
  // and adds just what is missing up to `CHATS`.
  for (let i = store.chats(OWNER_ID).length; i < CHATS; i++) store.newChat(agent(i), null, OWNER_ID);

  const chats = store.chats(OWNER_ID).map(({ id }) => id);
  // Turns a share of the year into a time: 0 is now and 0.5 is about 182 days ago. Rows with
  // higher ids are therefore older.
  const past = (share: number) => new Date(Date.now() - share * YEAR_MS).toISOString();
  const text = 'Das ist eine Nachricht, wie Menschen und Agenten sie schreiben. '.repeat(4);
  const { db } = store;
  for (let i = 0; i < MESSAGES; i++) {
    const row = {
      id: i,
      chat: chats[i % chats.length] ?? '',
      agent: agent(i),
      time: past(i / MESSAGES),
      text,
    };
    // The run, its cost and its message share the id `i` and one set of named values. The run
    // comes first, because the other two refer to it.
    statement(
      db,
      `INSERT INTO runs (id, agent_id, chat_id, kind, runtime, status, start)
       VALUES (@id, @agent, @chat, 'short', 'mock', 'done', @time)`,
    ).run(row);
    statement(
      db,
      'INSERT INTO costs (id, run_id, agent_id, eur, created) VALUES (@id, @id, @agent, 0.01, @time)',
    ).run(row);
    statement(
      db,
      `INSERT INTO messages (id, chat_id, author, agent_id, run_id, text, created)
       VALUES (@id, @chat, 'agent', @agent, @id, @text, @time)`,
    ).run(row);
  }
  for (let i = 0; i < TASKS; i++) {
    statement(
      db,
      `INSERT INTO tasks (id, workspace_id, title, status, agent_id, chat_id, created, updated)
       VALUES (@id, @workspace, 'Auftrag', 'done', @agent, @chat, @time, @time)`,
    ).run({ id: i, workspace, agent: agent(i), chat: chats[i % chats.length] ?? '', time: past(i / TASKS) });
  }
}
