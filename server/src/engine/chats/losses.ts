/**
 * Losses: everything that ends when somebody deletes an agent or a chat, removes a person, leaves a round, or archives
 * a project. An `Ending` is the one list of it: the question before the click shows it, `endWork` ends it, and people
 * are told of it.
 */

import type { Loss, Losses, LossKind } from '@norv/shared/api/chats';
import { plainMentions } from '@norv/shared/messages/mentions';
import { cardSummary } from '@norv/shared/messages/needs-you';
import type { Artifact } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Mission } from '@norv/shared/records/mission';
import type { Project } from '@norv/shared/records/project';
import type { Commitment, Routine } from '@norv/shared/records/routine';
import { isUnfinished } from '@norv/shared/tasks';
import { counted, singleLine, truncate } from '@norv/shared/text';
import { weekdayDayTimeText } from '#base/time/berlin-time.ts';
import { attempt } from '#db/attempt.ts';
import { peopleOf } from '#db/store/deciders.ts';
import type { TaskHead } from '#db/store/tasks.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { sentences } from '#prompts/text.ts';
import { tellPerson } from '#services/announce.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { outsideAccess } from '#services/live/pass-on.ts';
import { firedBy, labelOf, rulesOf } from '#services/live/triggers/rules.ts';
import { waitingWorker } from '#services/live/triggers/waiting.ts';
import { openMissionsIn, workingTasks } from '#services/missions/rows.ts';
import { userLabel } from '#services/people/profile.ts';
import { readableSchedule } from '#services/routines/schedules.ts';
import { oneLineShort } from '#services/text.ts';
import type { Engine } from '../index.ts';
import { titlesOf } from '../waiting/causes/cards.ts';
import { timesOf } from '../waiting/causes/webhooks.ts';
import { endCommitment, promiseText } from '../wake/commitments.ts';

type LossEngine = Pick<Engine, 'starting' | 'store' | 'waiting'>;

/** A rule of a live page that fires by itself. */
export interface PageRule {
  artifactId: string;
  /** The chat of the page. */
  chatId: string;
  name: string;
  label: string;
}

/** A person's message, or their words in a call, that an agent answers now or next. */
interface Unanswered {
  chatId: string;
  agentId: string | null;
  text: string;
  /** The person who wrote the message. Null for spoken words. */
  person: string | null;
}

/** A waiting turn with the title of its approved action or live page, in quotes. Empty if it has neither. */
interface WaitingWork extends WaitingTurn {
  title: string;
}

export interface Ending {
  tasks: readonly TaskHead[];
  missions: readonly Mission[];
  promises: readonly Commitment[];
  /** The routines that run or pause. */
  routines: readonly Routine[];
  /** Work rounds that stay as conversations. */
  workRounds: readonly Chat[];
  /** Live pages that become ordinary ones. */
  pages: readonly Artifact[];
  pageRules: readonly PageRule[];
  /** Live pages that stay, and lose the read-only links of a person. */
  links: readonly Artifact[];
  waiting: readonly WaitingWork[];
  /** The open approval cards. Nobody carries out their actions any more. */
  cards: readonly Message[];
  answers: readonly Unanswered[];
  /** The projects whose folders are on devices that are signed out. Agents go on with the last synced state. */
  folders: readonly Project[];
}

export const NOTHING: Ending = {
  tasks: [],
  missions: [],
  promises: [],
  routines: [],
  workRounds: [],
  pages: [],
  pageRules: [],
  links: [],
  waiting: [],
  cards: [],
  answers: [],
  folders: [],
};

/** The things that end for good, and those that pause until a person switches them on again. */
export interface Parting {
  ends: Ending;
  pauses: Ending;
}

/** The work that ends with an agent. Its live pages go on, and their orders wait for the next agent there. */
export function endingWithAgent(engine: LossEngine, agentId: string): Ending {
  const work = workThat(engine, (one) => one.agentId === agentId);
  return { ...NOTHING, ...work, waiting: work.waiting.filter((entry) => !isOrder(entry)) };
}

/**
 * Returns the rules of live pages that would wake this agent, and the orders that wait for it, unless another agent of
 * the page takes over. They go on as soon as a person gives the page another maintainer or, if a person has chosen the
 * agent for the rule, chooses another one there.
 */
export function pausingWithAgent(
  { store, live, waiting }: Pick<Engine, 'store' | 'live' | 'waiting'>,
  agentId: string,
): Ending {
  const pageRules = store
    .liveArtifacts()
    .flatMap((page) => live.rulesOnlyOf(page, agentId).map(({ name, label }) => pageRule(page, name, label)));
  const orders = waiting.of({ agentId }).filter((entry) => {
    const page = isOrder(entry) && live.findLive(entry.ref);
    return page && waitingWorker(live, page, entry, live.team(page, agentId)).reason !== null;
  });
  return { ...NOTHING, pageRules, waiting: withTitles(store, orders) };
}

/**
 * Returns what ends and what rests when an agent is taken out of a round. Its reminders there expire when they are due,
 * unless it is back by then. Routines that only post a fixed message go on without it.
 */
export function partingWithMember(
  engine: LossEngine & Pick<Engine, 'live'>,
  chatId: string,
  agentId: string,
): Parting {
  const isHere = (one: { chatId: string | null }) => one.chatId === chatId;
  const { promises, routines, workRounds } = workThat(
    engine,
    (one) => isHere(one) && one.agentId === agentId,
  );
  const { pageRules, waiting } = pausingWithAgent(engine, agentId);
  return {
    ends: { ...NOTHING, promises },
    pauses: {
      ...NOTHING,
      routines: routines.filter(({ kind, status }) => kind === 'agent' && status === 'active'),
      workRounds,
      pageRules: pageRules.filter(isHere),
      waiting: waiting.filter(isHere),
    },
  };
}

/** Everything that ends with these chats. */
export function endingWithChats(engine: LossEngine, chatIds: readonly string[]): Ending {
  const { store } = engine;
  const isHere = ({ chatId }: { chatId: string | null }) => chatId !== null && chatIds.includes(chatId);
  const { tasks, ...work } = workThat(engine, isHere);
  const missions = openMissionsIn(store, chatIds);
  // The steps of a mission run in the chats of their agents.
  const steps = missions
    .flatMap((mission) => workingTasks(store, mission))
    .flatMap((taskId) => store.taskHead(taskId) ?? []);
  const others = steps.filter((task) => !isHere(task) && isUnfinished(task));
  return {
    ...NOTHING,
    ...work,
    tasks: [...tasks, ...others],
    missions,
    pages: store.liveArtifacts().filter(isHere),
  };
}

/**
 * Returns what ends and what rests while these projects are archived. Their live pages stay, but start nothing by
 * themselves.
 */
export function partingFromProjects(
  engine: LossEngine & Pick<Engine, 'live'>,
  projectIds: readonly string[],
): Parting {
  const { store, waiting } = engine;
  const isHere = (artifactId: string) => projectIds.includes(store.artifact(artifactId)?.projectId ?? '');
  const chatIds = store.chatsInProject(projectIds, null).map(({ id }) => id);
  const { routines } = workThat(engine, ({ chatId }) => chatId !== null && chatIds.includes(chatId));
  const pages = store.liveArtifacts().filter(({ id }) => isHere(id));
  const orders = waiting.of({ cause: 'trigger' }).filter(({ ref }) => isHere(ref));
  return {
    ends: { ...NOTHING, waiting: withTitles(store, orders) },
    pauses: {
      ...NOTHING,
      routines: routines.filter(({ status }) => status === 'active'),
      pageRules: pages.flatMap(({ id }) => activeRules(engine, id)),
    },
  };
}

/**
 * Returns the rules of a page that fire by themselves, without paused ones. With `withDataRules`, the list also has the
 * rules that watch what only people enter.
 */
export function activeRules(
  { live }: Pick<Engine, 'live'>,
  artifactId: string,
  { withDataRules = false } = {},
): PageRule[] {
  const page = live.findLive(artifactId);
  if (!page) return [];
  const isPaused = new Map(live.triggerStates(page).map(({ name, paused }) => [name, paused]));
  return rulesOf(live, page).flatMap((rule) => {
    const isMeant = withDataRules || firedBy(live, page, rule).others;
    return isMeant && !isPaused.get(rule.name) ? pageRule(page, rule.name, labelOf(rule)) : [];
  });
}

function pageRule({ id, chatId, title }: Artifact, name: string, label: string): PageRule {
  return { artifactId: id, chatId, name, label: `${title}: ${label}` };
}

function workThat(
  engine: LossEngine,
  isOver: (one: { agentId: string | null; chatId: string | null }) => boolean,
): Omit<Ending, 'missions' | 'pages' | 'pageRules' | 'links' | 'folders'> {
  const { store, waiting } = engine;
  return {
    workRounds: store.workRounds().flatMap((chatId) => {
      const chat = store.chat(chatId);
      // A work round goes on only with its lead.
      const agentId = chat?.group?.leadId;
      return chat && agentId && isOver({ agentId, chatId }) ? chat : [];
    }),
    tasks: store.unfinishedTaskHeads().filter(isOver),
    promises: store.commitments({ status: 'open' }).filter(isOver),
    routines: store.routines().filter((routine) => routine.status !== 'ended' && isOver(routine)),
    waiting: withTitles(store, waiting.of({}).filter(isOver)),
    cards: store.openCards(null, 'approval').filter(isOver),
    answers: unanswered(engine).filter(isOver),
  };
}

function withTitles(store: Engine['store'], entries: readonly WaitingTurn[]): WaitingWork[] {
  return entries.map((entry) => {
    const page = isOrder(entry) ? store.artifact(entry.ref) : null;
    const [title = ''] = page ? [`„${page.title}“`] : titlesOf({ store }, [entry]);
    return { ...entry, title };
  });
}

function unanswered({ starting, store, waiting }: LossEngine): Unanswered[] {
  const running = [...starting].map(([chatId, turn]) => ({ ...turn, chatId }));
  const queued = waiting.of({ cause: 'message' }).map(({ agentId, chatId, ref }) => {
    return { agentId, chatId, messageId: ref, spokenWords: undefined };
  });
  // A message stays in the queue until its agent has begun.
  const turns = new Map([...running, ...queued].map((turn) => [turn.messageId ?? turn.chatId, turn]));
  return [...turns.values()].flatMap(({ chatId, agentId, messageId, spokenWords }) => {
    const asked = store.message(messageId ?? '');
    const text = spokenWords ?? (asked ? Attachments.shortText(asked) : '');
    const person = asked?.userId ?? null;
    return text ? { chatId, agentId, text: oneLineShort(plainMentions(text)), person } : [];
  });
}

/**
 * Ends everything but the waiting turns, which a stop of the chat ends. Missions, promises and routines come first:
 * they would react to the end of a task with new work.
 */
export function endWork(engine: Engine, ending: Ending, reason: string): void {
  const { store, missions, routines, tasks, live } = engine;
  for (const { id } of ending.missions) attempt('Vorhaben beenden', () => missions.end(id, reason));
  for (const { id } of ending.promises) {
    attempt('Zusage absagen', () => endCommitment(engine, id, reason));
  }
  for (const { id } of ending.routines) {
    attempt('Routine beenden', () => routines.end(id, 'human', reason, true));
  }
  for (const { id } of ending.tasks) {
    // The end of a mission has cancelled its steps.
    if (store.taskHead(id)?.status === 'cancelled') continue;
    attempt('Auftrag abbrechen', () => tasks.cancel(id, reason));
  }
  for (const { id } of ending.pages) attempt('Live-Seite abschalten', () => live.setLive(id, false));
}

/** Joins several lists into one. */
export function joined(endings: readonly Ending[]): Ending {
  return {
    tasks: endings.flatMap(({ tasks }) => tasks),
    missions: endings.flatMap(({ missions }) => missions),
    promises: endings.flatMap(({ promises }) => promises),
    routines: endings.flatMap(({ routines }) => routines),
    workRounds: endings.flatMap(({ workRounds }) => workRounds),
    pages: endings.flatMap(({ pages }) => pages),
    pageRules: endings.flatMap(({ pageRules }) => pageRules),
    links: endings.flatMap(({ links }) => links),
    waiting: endings.flatMap(({ waiting }) => waiting),
    cards: endings.flatMap(({ cards }) => cards),
    answers: endings.flatMap(({ answers }) => answers),
    folders: endings.flatMap(({ folders }) => folders),
  };
}

/** How many things of one kind a question names. */
const NAMES_MAX = 5;
/** How many of a chat's last messages can be quoted as unread, how old they may be, and their length. */
const UNREAD_MAX = 5;
const UNREAD_MS = 7 * 24 * 3_600_000;
const WORDS_MAX = 200;

/**
 * Returns the list for the question that a person answers before something ends. Things that this person can't see are
 * counted, but not named.
 */
export function lossesFor(engine: LossEngine, { ends, pauses }: Parting, asker: string): Losses {
  return { ends: listed(engine, ends, asker), pauses: listed(engine, pauses, asker) };
}

function listed(engine: LossEngine, ending: Ending, asker: string): Loss[] {
  const { store } = engine;
  const { tasks, missions, promises, routines, workRounds, pages, pageRules, links, waiting, answers } =
    ending;
  const loss = (kind: LossKind, things: readonly { chatId: string | null; name: string }[]): Loss[] => {
    const names = things.flatMap(({ chatId, name }) => (store.canSee(chatId, asker) ? name : []));
    return things.length > 0 ? [{ kind, count: things.length, names: names.slice(0, NAMES_MAX) }] : [];
  };
  const titled = ({ chatId, title }: { chatId: string | null; title: string }) => ({
    chatId,
    name: `„${title}“`,
  });
  const isUsed = (page: Artifact) => outsideAccess(store, page).length > 0;
  const approved = waiting.filter(({ cause, title }) => cause === 'card' && title);
  return [
    ...loss('task', tasks.map(titled)),
    ...loss(
      'mission',
      missions.map(({ chatId, goal }) => titled({ chatId, title: goal })),
    ),
    ...loss(
      'promise',
      promises.map((promise) => ({ chatId: promise.chatId, name: promiseText(promise) })),
    ),
    ...loss(
      'routine',
      routines.map((routine) => ({ chatId: routine.chatId, name: routineText(routine, waiting) })),
    ),
    ...loss(
      'work-round',
      workRounds.map(({ id, title }) => titled({ chatId: id, title: title ?? '' })),
    ),
    ...loss(
      'approved',
      approved.map(({ chatId, title }) => ({ chatId, name: title })),
    ),
    ...loss(
      'undecided',
      ending.cards.map((card) => titled({ chatId: card.chatId, title: cardSummary(card) })),
    ),
    ...loss(
      'order',
      waiting.filter(isOrder).map(({ chatId, title }) => ({ chatId, name: title })),
    ),
    ...loss(
      'answer',
      answers.map(({ chatId, text }) => titled({ chatId, title: text })),
    ),
    ...loss('used-page', pages.filter(isUsed).map(titled)),
    ...loss('page', pages.filter((page) => !isUsed(page)).map(titled)),
    ...loss('page-link', links.map(titled)),
    ...loss(
      'page-rule',
      pageRules.map(({ chatId, label }) => titled({ chatId, title: label })),
    ),
    ...loss(
      'folder',
      ending.folders.map(({ name }) => titled({ chatId: null, title: name })),
    ),
  ];
}

/** Whether a live page or its webhook has ordered the turn. */
export function isOrder({ cause }: Pick<WaitingTurn, 'cause'>): boolean {
  return cause === 'artifact' || cause === 'trigger';
}

/**
 * Describes the reminders, routines, work rounds, answers, live pages and orders that end, by the person who waited for
 * them. In a round, all people did, except for answers and approvals, which are for whoever asked or decides.
 */
export function lossesByPerson(engine: LossEngine, ending: Ending): Map<string, string[]> {
  const lost = new Map<string, string[]>();
  const tell = (person: string, what: string) => lost.set(person, [...(lost.get(person) ?? []), what]);
  const add = (chatId: string, what: string) => {
    for (const person of peopleOf(engine.store, chatId)) tell(person, what);
  };
  for (const promise of ending.promises) add(promise.chatId, promiseText(promise));
  for (const routine of ending.routines) {
    // People do not wait for a paused routine, so its end is no news, unless calls of its webhook wait.
    const isNews = routine.status === 'active' || callsOf(routine, ending.waiting).length > 0;
    if (isNews) add(routine.chatId, `Routine ${routineText(routine, ending.waiting)}`);
  }
  for (const { id, title } of ending.workRounds) add(id, `Arbeitsrunde „${title}“`);
  const tellDeciders = (card: Message, what: string) => {
    for (const person of engine.store.addressees(card)) tell(person, what);
  };
  for (const card of ending.cards) tellDeciders(card, `die Freigabe „${cardSummary(card)}“`);
  for (const { chatId, text, person } of ending.answers) {
    const what = `Antwort auf „${text}“`;
    if (person) tell(person, what);
    else add(chatId, what);
  }
  for (const { chatId, label } of ending.pageRules) add(chatId, `Trigger „${label}“`);
  for (const page of ending.pages) add(page.chatId, `neue Daten der Live-Seite „${page.title}“`);
  const pages = new Map<string, WaitingWork[]>();
  for (const entry of ending.waiting) {
    const approved = entry.cause === 'card' && entry.title ? engine.store.message(entry.ref) : null;
    if (approved) tellDeciders(approved, entry.title);
    if (!isOrder(entry)) continue;
    const key = `${entry.chatId} ${entry.ref}`;
    pages.set(key, [...(pages.get(key) ?? []), entry]);
  }
  for (const [first, ...others] of pages.values()) {
    if (first) add(first.chatId, `${counted(others.length + 1, 'Anstoß', 'Anstöße')} von ${first.title}`);
  }
  return lost;
}

const HIDDEN = 'inkognito';

/**
 * Replaces what incognito agents have named or were asked for. Call it for notices in conversations with the CEO, who
 * must not read what these agents work on.
 */
export function withoutSecrets({ store, memory }: Pick<Engine, 'store' | 'memory'>, ending: Ending): Ending {
  const veil = <T extends { agentId: string | null }>(things: readonly T[], hidden: Partial<T>): T[] =>
    things.map((thing) => (memory.incognito(thing.agentId) ? { ...thing, ...hidden } : thing));
  return {
    ...ending,
    tasks: veil(ending.tasks, { title: HIDDEN }),
    promises: veil(ending.promises, { text: HIDDEN }),
    routines: veil(ending.routines, { title: HIDDEN }),
    pages: veil(ending.pages, { title: HIDDEN }),
    answers: veil(ending.answers, { text: HIDDEN }),
    cards: ending.cards.map((message) =>
      message.card?.type === 'approval' && memory.incognito(message.agentId)
        ? { ...message, card: { ...message.card, title: HIDDEN } }
        : message,
    ),
    waiting: ending.waiting.map((entry) =>
      entry.title && memory.incognito(store.artifact(entry.ref)?.agentId ?? entry.agentId)
        ? { ...entry, title: `„${HIDDEN}“` }
        : entry,
    ),
    pageRules: ending.pageRules.map((rule) =>
      memory.incognito(store.artifact(rule.artifactId)?.agentId ?? null) ? { ...rule, label: HIDDEN } : rule,
    ),
  };
}

function routineText(routine: Routine, waiting: readonly WaitingTurn[]): string {
  const title = `„${routine.title}“`;
  if (routine.trigger === 'time') return `${title} (${readableSchedule(routine)})`;
  const calls = callsOf(routine, waiting);
  if (calls.length === 0) return title;
  return `${title} (${counted(calls.length, 'wartender Aufruf', 'wartende Aufrufe')}: ${timesOf(calls)})`;
}

/** The waiting calls of the routine's webhook. */
function callsOf({ id }: Routine, waiting: readonly WaitingTurn[]): WaitingTurn[] {
  return waiting.filter(({ cause, ref }) => cause === 'webhook' && ref === id);
}

/**
 * Quotes what each person of these chats has not read: agents' last words and results, and what went wrong. Messages of
 * incognito agents and of other people are only mentioned, because the CEO reads the quotes in its conversations, and so
 * are answers to other people, who may have deleted the round to take back their words.
 */
export function unreadByPerson(
  { store, memory, now }: Pick<Engine, 'store' | 'memory' | 'now'>,
  chatIds: readonly string[],
): Map<string, string[]> {
  const since = new Date(now().getTime() - UNREAD_MS).toISOString();
  const unread = new Map<string, string[]>();
  const mention = (name: string | undefined, created: string) =>
    `eine Nachricht von ${name} (${weekdayDayTimeText(new Date(created))})`;
  const isForAnother = (post: Message, person: string) => {
    const asked = store.message(store.passStart(post.id) ?? '');
    return asked?.author === 'human' && asked.userId !== person;
  };
  const quote = (message: Message, person: string) => {
    const { author, userId, agentId, chatId, created, card, text } = message;
    if (author === 'human') return mention(userLabel(store, userId ?? null), created);
    const speaker = agentId ?? store.chat(chatId)?.agentId ?? null;
    if (memory.wasIncognito(speaker, created) || isForAnother(message, person))
      return mention(store.agent(speaker ?? '')?.name, created);
    const words = card?.type === 'result' ? `${card.title}: ${card.content}` : text;
    return `„${truncate(singleLine(store.mask(plainMentions(words), person)), WORDS_MAX)}“`;
  };
  for (const chatId of chatIds.filter((id) => !store.chatDeleted(id))) {
    const ofPeople = store.isRound(chatId) ? store.humanMessages(chatId, UNREAD_MAX, null) : [];
    const news = [
      ...store.newsSince(chatId, since, UNREAD_MAX),
      ...ofPeople.filter(({ created, taskId }) => created > since && !taskId),
    ];
    for (const person of peopleOf(store, chatId)) {
      const words = news
        .filter((message) => message.userId !== person && !store.hasSeen(person, message))
        .filter((message) => message.card?.type !== 'result' || store.addressees(message).includes(person))
        .map((message) => quote(message, person));
      if (words.length > 0) unread.set(person, [...(unread.get(person) ?? []), ...words]);
    }
  }
  return unread;
}

/**
 * Writes to each person, in their conversation with the CEO, what they have lost. `tasks` are titles of cancelled tasks.
 * Leaves out the person who has clicked, because the question before has named it.
 */
export function tellOfLosses(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  what: string,
  by: string,
  {
    lost,
    tasks = new Map(),
    unread = new Map(),
    people = [],
    more = () => '',
    isForAWhile = false,
  }: {
    lost: ReadonlyMap<string, readonly string[]>;
    tasks?: ReadonlyMap<string, readonly string[]>;
    /** The unread messages that people can't open any more, from `unreadByPerson`. */
    unread?: ReadonlyMap<string, readonly string[]>;
    /** People who read `what` even if they lose nothing else. */
    people?: readonly string[];
    /** A further sentence for a person. */
    more?: (person: string) => string;
    /** The lost things come back with their project. */
    isForAWhile?: boolean;
  },
): void {
  const { store } = engine;
  for (const person of new Set([...tasks.keys(), ...lost.keys(), ...unread.keys(), ...people])) {
    if (person === by || !store.user(person)) continue;
    const [cancelled, gone] = [tasks.get(person) ?? [], lost.get(person) ?? []];
    const news = unread.get(person) ?? [];
    const text = sentences(
      what,
      cancelled.length > 0 && `Abgebrochen: ${cancelled.join(', ')}.`,
      gone.length > 0 && `${isForAWhile ? 'Solange ruht' : 'Das kommt nicht mehr'}: ${gone.join(', ')}.`,
      news.length > 0 && `Ungelesen war noch: ${news.join(', ')}.`,
      more(person),
    );
    tellPerson(engine, person, text);
  }
}

/** The titles of tasks, by the person who requested them. */
export function tasksByPerson({ store }: Pick<Engine, 'store'>, { tasks }: Ending): Map<string, string[]> {
  const titles = new Map<string, string[]>();
  for (const { id, title } of tasks) {
    const person = store.taskOwner(id);
    titles.set(person, [...(titles.get(person) ?? []), `„${title}“`]);
  }
  return titles;
}
