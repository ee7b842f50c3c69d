/**
 * Losses: everything that ends when somebody deletes an agent or a chat, removes a person, leaves a round, or archives a
 * project. An `Ending` is the one list of it: the question before the click shows it, `endWork` ends it, and people are
 * told of it.
 */

import type { Losses } from '@norv/shared/api/chats';
import type { Commitment, Routine } from '@norv/shared/records/routine';
import { counted } from '@norv/shared/text';
import { weekdayDayTimeText } from '#base/time/berlin-time.ts';
import { attempt } from '#db/attempt.ts';
import type { TaskHead } from '#db/store/tasks.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { sentences } from '#prompts/text.ts';
import { tellPeople } from '#services/announce.ts';
import { readableSchedule } from '#services/routines/schedules.ts';
import type { Engine } from '../index.ts';
import { titlesOf } from '../waiting/causes/cards.ts';
import { endCommitment } from '../wake/commitments.ts';

type LossEngine = Pick<Engine, 'store' | 'waiting'>;

export interface Ending {
  tasks: readonly TaskHead[];
  promises: readonly Commitment[];
  /** The routines that run or pause. */
  routines: readonly Routine[];
  waiting: readonly WaitingTurn[];
}

export const NOTHING: Ending = { tasks: [], promises: [], routines: [], waiting: [] };

/** Everything that ends with an agent, or with these chats. */
export function endingWith(
  engine: LossEngine,
  of: { agentId: string } | { chatIds: readonly string[] },
): Ending {
  const { store, waiting } = engine;
  const isOver = (one: { agentId: string | null; chatId: string | null }) =>
    'agentId' in of ? one.agentId === of.agentId : one.chatId !== null && of.chatIds.includes(one.chatId);
  return {
    tasks: store.unfinishedTaskHeads().filter(isOver),
    promises: store.commitments({ status: 'open' }).filter(isOver),
    routines: store.routines().filter((routine) => routine.status !== 'ended' && isOver(routine)),
    waiting: waiting.of({}).filter(isOver),
  };
}

/** Ends promises, routines and tasks, in this order: the first two would react to the end of a task with new work. */
export function endWork(engine: Engine, { promises, routines, tasks }: Ending, reason: string): void {
  for (const { id } of promises) attempt('Zusage absagen', () => endCommitment(engine, id, reason));
  for (const { id } of routines) {
    attempt('Routine beenden', () => engine.routines.end(id, 'human', reason, true));
  }
  for (const { id } of tasks) attempt('Auftrag abbrechen', () => engine.tasks.cancel(id, reason));
}

/** The numbers for the question before the click. They also count what the asking person can't see. */
export function countLosses({ promises, routines, waiting }: Ending): Losses {
  const orders = waiting.filter(({ cause }) => cause === 'artifact' || cause === 'trigger');
  return { promises: promises.length, routines: routines.length, orders: orders.length };
}

/**
 * Describes the reminders, routines and orders that end, by the person who waited for them. In a round, all people did.
 */
export function lossesByPerson(engine: LossEngine, ending: Ending): Map<string, string[]> {
  const lost = new Map<string, string[]>();
  const add = (chatId: string, what: string) => {
    for (const person of peopleOf(engine, chatId)) lost.set(person, [...(lost.get(person) ?? []), what]);
  };
  for (const promise of ending.promises) add(promise.chatId, promiseText(promise));
  for (const routine of ending.routines) {
    // Nobody expects anything of a paused one.
    if (routine.status === 'active') add(routine.chatId, `Routine ${routineText(routine)}`);
  }
  const pages = new Map<string, WaitingTurn[]>();
  for (const entry of ending.waiting) {
    if (entry.cause === 'card') for (const title of titlesOf(engine, [entry])) add(entry.chatId, title);
    if (entry.cause !== 'artifact' && entry.cause !== 'trigger') continue;
    const key = `${entry.chatId} ${entry.ref}`;
    pages.set(key, [...(pages.get(key) ?? []), entry]);
  }
  for (const [first, ...others] of pages.values()) {
    const title = first && engine.store.artifact(first.ref)?.title;
    if (title) add(first.chatId, `${counted(others.length + 1, 'Anstoß', 'Anstöße')} von „${title}“`);
  }
  return lost;
}

/** A promise with its time, such as "„Frist Weber“ (Fr., 02.01., 09:00)". */
export function promiseText({ text, due }: Commitment): string {
  return `„${text}“${due ? ` (${weekdayDayTimeText(new Date(due))})` : ''}`;
}

function routineText(routine: Routine): string {
  return `„${routine.title}“${routine.trigger === 'time' ? ` (${readableSchedule(routine)})` : ''}`;
}

/** Replaces the words by their number. */
export function countedOnly(
  lost: ReadonlyMap<string, readonly string[]>,
  one: string,
  many: string,
): Map<string, string[]> {
  return new Map([...lost].map(([person, { length }]) => [person, [counted(length, one, many)]]));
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
    more = () => '',
    isForAWhile = false,
  }: {
    lost: ReadonlyMap<string, readonly string[]>;
    tasks?: ReadonlyMap<string, readonly string[]>;
    /** A further sentence for a person. */
    more?: (person: string) => string;
    /** The lost things come back with their project. */
    isForAWhile?: boolean;
  },
): void {
  const { store } = engine;
  for (const person of new Set([...tasks.keys(), ...lost.keys()])) {
    const chat = person === by || !store.user(person) ? null : store.norvChat(null, person);
    if (!chat) continue;
    const [cancelled, gone] = [tasks.get(person) ?? [], lost.get(person) ?? []];
    const text = sentences(
      what,
      cancelled.length > 0 && `Abgebrochen: ${cancelled.join(', ')}.`,
      gone.length > 0 && `${isForAWhile ? 'Solange ruht' : 'Das kommt nicht mehr'}: ${gone.join(', ')}.`,
      more(person),
    );
    tellPeople(engine, chat.id, text);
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

function peopleOf({ store }: Pick<Engine, 'store'>, chatId: string): string[] {
  const owner = store.chatOwner(chatId);
  const others = store.isRound(chatId) ? store.roundPeople(chatId) : [];
  return [...new Set([...(owner ? [owner] : []), ...others])];
}
