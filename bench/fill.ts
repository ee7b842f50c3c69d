/** A year of a busy workforce, written through the store. The owner has most of it: theirs is the hardest case. */

import { join } from 'node:path';
import type { Card } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { openDb } from '../server/src/db/open.ts';
import { id } from '../server/src/db/store/core.ts';
import { Store } from '../server/src/db/store/index.ts';
import { fillServices } from './fill-services.ts';
import { scaled } from './size.ts';

/** The number of rows of each table. */
const SIZES = {
  agents: scaled(200),
  chats: scaled(1000),
  messages: scaled(100_000),
  tasks: scaled(5000),
  costs: scaled(50_000),
};

const MEMBERS = ['Mia', 'Jonas', 'Lea', 'Emre', 'Sofia', 'Paul', 'Nora', 'Finn', 'Ida'];
/**
 * The number of shared agents. Every person has a chat with each of them. The other agents are private: two belong to
 * each member, and the rest to the owner.
 */
const SHARED_AGENTS = scaled(20);
const ROUNDS = scaled(100);
/**
 * The number of turns. A turn writes two messages and one cost, and a turn that starts a task writes twice as many.
 */
const TURNS = SIZES.costs - SIZES.tasks;
const TURNS_PER_TASK = TURNS / SIZES.tasks;
/** The number of newest tasks whose card nobody has looked at yet. */
const UNSEEN_TASKS = 60;
const YEAR_SECONDS = 365 * 86_400;

/** The parts of a filled data folder that benchmarks refer to. */
export interface Contents {
  /** Nine people besides the owner. The first one is in every round. */
  members: string[];
  /** The chats with the shared agents, for each person including the owner. */
  sharedChats: Record<string, string[]>;
  /** The owner's longest chat, with some thousand messages. */
  longChat: string;
}

/** A chat, and the agent that answers in it. */
interface Place {
  chatId: string;
  agentId: string;
  people: string[];
}

export function fill(dataDir: string): Contents {
  const store = new Store(openDb(join(dataDir, 'norv.db')));
  const contents = store.transaction(() => new Year(store, dataDir).write());
  for (const [table, size] of Object.entries(SIZES)) {
    const rows = store.db.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
    if (rows !== size) throw new Error(`${rows} ${table} instead of ${size}`);
  }
  store.db.close();
  return contents;
}

const ROLES = ['Buchhaltung', 'Recherche', 'Kundenpost', 'Einkauf', 'Reiseplanung', 'Texte', 'Termine'];

const SENTENCES = [
  'Kannst du die Rechnungen vom letzten Monat mit den Kontoauszügen abgleichen?',
  'Das Angebot der Druckerei liegt **zwölf Prozent** über dem vom Frühjahr.',
  'Ich habe drei Termine gefunden, an denen alle können.',
  'Für die Fahrt nach München wäre der Zug um 7:42 Uhr am günstigsten.',
  'Bitte schick mir vorher den Entwurf.',
  'Zwei Belege fehlen noch, die übrigen sind geprüft und abgelegt.',
  'Die Einzelheiten stehen in [der Übersicht](https://example.org/uebersicht).',
  '\n\n- Preise vergleichen\n- Rückfragen klären\n- Bestellung vorbereiten\n\n',
  'Frau Köhler hat geantwortet und möchte den Vertrag bis Freitag sehen.',
];

class Year {
  readonly #store: Store;
  readonly #dataDir: string;
  readonly #workspace: string;
  #seed = 1;

  constructor(store: Store, dataDir: string) {
    this.#store = store;
    this.#dataDir = dataDir;
    this.#workspace = store.bootstrap().workspace.id;
  }

  write(): Contents {
    const store = this.#store;
    // Mark the memory as filled. Otherwise the daemon would index all messages while it is being measured.
    store.writeSetting('memory:backfill', new Date().toISOString());
    store.writeSetting('memory:masked-headings', new Date().toISOString());
    const members = MEMBERS.map((name) => store.addUser(name));
    const agents = Array.from({ length: SIZES.agents }, (_, i) => this.#agent(i, members));
    const shared = agents.slice(0, SHARED_AGENTS);
    const places = this.#places(agents, members);
    for (let turn = 0; turn < TURNS; turn++) {
      // Each chat gets one turn first. The rest goes mostly to a few busy chats.
      const place = places[turn] ?? at(places, Math.floor(this.#random() ** 3 * places.length));
      this.#turn(place, turn);
    }
    fillServices(store, this.#dataDir, places);
    this.#spreadOverYear();
    const chatsOf = (person: string) =>
      shared.flatMap((agent) => store.chatForAgent(agent, person)?.id ?? []);
    return {
      members,
      sharedChats: Object.fromEntries([OWNER_ID, ...members].map((person) => [person, chatsOf(person)])),
      longChat: at(places, 0).chatId,
    };
  }

  #agent(i: number, members: string[]): string {
    const role = at(ROLES, i);
    const person = i < SIZES.agents - 2 * members.length ? OWNER_ID : at(members, i);
    const values = {
      name: `${role} ${i + 1}`,
      role: `Kümmert sich um ${role}`,
      description: this.#text(8),
      level: 'L1',
      monthlyBudgetEur: 0,
      visibility: i < SHARED_AGENTS ? 'norv' : 'private',
    } as const;
    return this.#store.createAgent(this.#workspace, values, 'human', person).agent.id;
  }

  /** Adds rounds and further chats of the owner to those that came with the agents. */
  #places(agents: string[], members: string[]): Place[] {
    const store = this.#store;
    const shared = agents.slice(0, SHARED_AGENTS);
    const own = agents.slice(0, -2 * members.length);
    const rounds = Array.from({ length: ROUNDS }, (_, i): Place => {
      const memberIds = [at(shared, i), at(shared, i + 1), at(shared, i + 2)];
      const peopleIds = [at(members, 0), at(members.slice(1), i)];
      const values = {
        title: `Runde ${i + 1}`,
        memberIds,
        leadId: at(shared, i),
        userId: OWNER_ID,
        peopleIds,
      };
      const chatId = store.createGroup(this.#workspace, values).id;
      return { chatId, agentId: values.leadId, people: [OWNER_ID, ...peopleIds] };
    });
    for (let i = store.chats(null).length; i < SIZES.chats; i++) {
      store.setTopicAi(store.newChat(at(own, i), null, OWNER_ID).id, `Abrechnung und Belege ${i}`);
    }
    const direct = agents.flatMap((agentId) =>
      store
        .directChats(agentId)
        .map((chat) => ({ chatId: chat.id, agentId, people: [chat.userId ?? OWNER_ID] })),
    );
    const shuffled = [...direct.slice(1), ...rounds]
      .map((place) => ({ place, rank: this.#random() }))
      .sort((a, b) => a.rank - b.rank);
    return [at(direct, 0), ...shuffled.map(({ place }) => place)];
  }

  #turn(place: Place, turn: number): void {
    const store = this.#store;
    const { chatId, agentId, people } = place;
    const userId = at(people, turn);
    const asked = store.addMessage({ chatId, author: 'human', userId, text: this.#text(2) }).id;
    if (turn % 25 === 0) this.#attach(chatId, asked);
    const runId = this.#run(place, null);
    if (turn % TURNS_PER_TASK === 0) {
      this.#task(place, asked, runId, turn / TURNS_PER_TASK);
      return;
    }
    const threadId = people.length > 1 && turn % 4 === 0 ? asked : null;
    const answer = store.addMessage({
      chatId,
      author: 'agent',
      agentId,
      runId,
      threadId,
      text: this.#text(10),
    });
    if (turn % 10 === 1) store.toggleReaction(answer.id, userId, '👍');
  }

  /** Writes a task with three cards: the task itself, its question or approval, and its result. */
  #task(place: Place, asked: string, startedIn: string, number: number): void {
    const store = this.#store;
    const { chatId, agentId } = place;
    const title = `Belege prüfen, Teil ${number + 1}`;
    const taskId = store.createTask({
      workspaceId: this.#workspace,
      title,
      description: this.#text(5),
      agentId,
      chatId,
      createdFromMessage: asked,
    }).id;
    const post = (card: Card, runId: string | null, text = '') =>
      store.addMessage({ chatId, author: 'agent', agentId, taskId, runId, text, card }).id;
    post({ type: 'task', taskId }, startedIn, this.#text(2));

    const runId = this.#run(place, taskId);
    if (number % 2 === 0) {
      const question = { question: 'Welcher Monat?', options: ['März', 'April'], freeText: true };
      post({ type: 'question', taskId, ...question, status: 'answered', answer: 'März' }, null);
    } else {
      const input = { to: ['koehler@example.org'], subject: title, text: this.#text(6) };
      const call = { taskId, tool: 'send_mail', effect: 'communicate', input } as const;
      const approvalId = store.createApproval({ ...call, runId, agentId });
      const preview = { kind: 'mail', ...input } as const;
      const texts = { title: 'Mail an Frau Köhler senden', reason: 'Geht nach außen' };
      const card: Card = { type: 'approval', approvalId, ...call, ...texts, preview, status: 'approved' };
      store.setApprovalMessage(approvalId, post(card, null));
      store.decideApproval(approvalId, 'approved', { decidedBy: at(place.people, 0) });
      store.approvalConsumed(approvalId);
    }

    const status = number < SIZES.tasks - UNSEEN_TASKS ? 'seen' : 'new';
    const files = [{ name: 'Belege.csv', path: 'Belege.csv' }];
    post({ type: 'result', taskId, title, content: this.#text(14), files, links: [], status }, runId);
    const plan = ['Belege sammeln', 'Beträge abgleichen', 'Ergebnis schreiben'].map((text) => ({
      text,
      done: true,
    }));
    store.updateTask(taskId, { status: 'done', plan });
  }

  #run({ chatId, agentId }: Place, taskId: string | null): string {
    const store = this.#store;
    const kind = taskId ? 'work' : 'short';
    const runId = store.startRun({ agentId, chatId, taskId, kind, runtime: 'claude-cli' });
    const eur = this.#random() * (taskId ? 0.4 : 0.03);
    const tokens = { tokensIn: 12_000, tokensOut: 300, cacheRead: 11_000, cacheWrite: 400 };
    store.bookCosts({ runId, agentId, model: 'sonnet', ...tokens, usd: eur, eur });
    store.endRun(runId, 'done');
    return runId;
  }

  /** Adds an attachment without a file, because benchmarks only list attachments. */
  #attach(chatId: string, message: string): void {
    const file = { id: id('att'), name: 'Rechnung.pdf', mime: 'application/pdf', size: 48_000 };
    this.#store.addAttachment({ ...file, chatId, kind: 'file', path: join(this.#dataDir, file.id) });
    this.#store.bindAttachment(file.id, message);
  }

  /**
   * Spreads the rows of each table evenly over the past year, in their order. Until then, all have the present time.
   */
  #spreadOverYear(): void {
    const { db } = this.#store;
    const times = {
      messages: ['created'],
      runs: ['start', 'ended'],
      costs: ['created'],
      tasks: ['created', 'updated', 'finished'],
      approvals: ['created', 'decided'],
    };
    for (const [table, columns] of Object.entries(times)) {
      const ago = `${YEAR_SECONDS}.0 * rowid / (SELECT max(rowid) FROM ${table}) - ${YEAR_SECONDS}`;
      const time = `strftime('%Y-%m-%dT%H:%M:%fZ', 'now', printf('%f seconds', ${ago}))`;
      db.exec(`UPDATE ${table} SET ${columns.map((column) => `${column} = ${time}`).join(', ')}`);
    }
    db.exec(`
      UPDATE chats SET (created, updated) = (SELECT min(created), max(created) FROM messages WHERE chat_id = chats.id)
      WHERE id IN (SELECT chat_id FROM messages)`);
  }

  #text(mostSentences: number): string {
    const length = 1 + Math.floor(this.#random() * mostSentences);
    const sentences = Array.from({ length }, () =>
      at(SENTENCES, Math.floor(this.#random() * SENTENCES.length)),
    );
    return sentences.join(' ').trim();
  }

  /** Returns a pseudo-random number from 0 to 1. Every run gets the same sequence. */
  #random(): number {
    this.#seed = (this.#seed * 48_271) % 2_147_483_647;
    return this.#seed / 2_147_483_647;
  }
}

/** Returns the item at an index that wraps around at the end of the list. */
function at<T>(list: readonly T[], index: number): T {
  const item = list[index % list.length];
  if (item === undefined) throw new Error('The list is empty');
  return item;
}
