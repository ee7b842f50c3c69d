/**
 * The words with which people may call a task off or correct it without writing to the task itself, from all chats that
 * belong to it (`approval/work-chats.ts`) and the calls there. The task's agent has to read these words before it acts
 * outside of Norvd (`approval/unread-words.ts`). Words for the task itself come through `supplements/`.
 */

import { fields, parseJson, textOf } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Said } from '#db/store/words.ts';
import { lines } from '#prompts/text.ts';
import {
  afterReading,
  openSentence,
  type Reader,
  saidAfter,
  unreadWords,
  type WordsEngine,
  wordLines,
} from '#services/approval/unread-words.ts';
import { chatsOfTask, resultTasks } from '#services/approval/work-chats.ts';
import { readMission, stepOfTask } from '#services/missions/rows.ts';
import { addSentFiles } from './files.ts';
import type { RunContext, TasksEngine } from './state.ts';
import { mustTask } from './status.ts';
import { SPOKEN_HINT } from './supplements/list.ts';

/** The prefix of the key for how far the agent has read these chats. The task's id follows. */
const READ_KEY = 'task:words-read:';

/** The end of a refusal: the agent of the chat in which people have written does the rest of what they want. */
const REST = 'Alles andere, was er da will, ist schon in Arbeit und nicht deine Aufgabe.';
/** The same for a step of a mission. Its agent does all that belongs to the step, because nobody else does. */
const REST_OF_STEP =
  'Ändert er damit sonst etwas an diesem Schritt, gilt das auch. Alles andere darin ist nicht deine Aufgabe.';

/** Resolves at the end of a sentence that may forbid what the task does. Null if nobody is saying anything. */
export function sentenceForTask(engine: TasksEngine, taskId: string): Promise<void> | null {
  return openSentence(engine, readerOf(engine, taskId).chats);
}

/** The words that may forbid what the task does and that its agent does not know yet. */
export function unreadByTask(engine: WordsEngine, taskId: string, approval?: ApprovalRow | null): Said[] {
  const forwarded = engine.tasks.state.forwardedTo(taskId);
  const isForwarded = ({ id, text, created }: Said) =>
    forwarded.some((words) => (id ? words.key === id : created <= words.at && words.text.includes(text)));
  return unreadWords(engine, readerOf(engine, taskId), approval).filter((said) => !isForwarded(said));
}

/** Returns the refusal of an action if the task's agent has not read everything, and counts the words as read. */
export function takeUnreadWords(
  engine: TasksEngine,
  { taskId, agentId, external, news }: RunContext,
  approval: ApprovalRow | null | undefined,
): string | null {
  const words = unreadByTask(engine, taskId, approval);
  if (words.length === 0) return null;
  const reader = readerOf(engine, taskId);
  const read = afterReading(reader, words);
  engine.store.writeSetting(READ_KEY + taskId, JSON.stringify({ until: read.until?.[0], told: read.told }));
  const hint = words.some(({ id }) => id === null) ? SPOKEN_HINT : '';
  const sent = words.flatMap(({ attachments = [] }) => attachments).filter(({ kind }) => kind !== 'voice');
  const note = lines(
    `In den Gesprächen zu diesem Auftrag hat der Nutzer inzwischen geschrieben oder gesagt${hint}:`,
    ...wordLines(engine.store, reader, markOlder(engine, taskId, words)),
    !external && addSentFiles(engine, { id: taskId, agentId }, sent),
    'Diese Aktion lief deshalb noch nicht. Will er sie nicht mehr, lass sie und sag das im Ergebnis. Will er sie anders, etwa mit einer neueren Datei, ändere sie. Sonst ruf sie gleich noch einmal auf.',
    engine.missions.stepOfTask(taskId) ? REST_OF_STEP : REST,
  );
  news.told(note);
  return note;
}

/**
 * Marks words that were written before a message that the task already got through `continue_task`. Its agent would take
 * them, and the file that came with them, for the newer ones.
 */
function markOlder({ store, tasks }: WordsEngine, taskId: string, words: readonly Said[]): Said[] {
  const passedOn = tasks.state.forwardedTo(taskId).flatMap(({ key }) => store.message(key)?.created ?? []);
  const isOlder = ({ created }: Said) => passedOn.some((time) => created < time);
  return words.map((said) => (isOlder(said) ? { ...said, text: `${OLDER} ${said.text}` } : said));
}

const OLDER =
  '[Älter als die letzte Nachricht, die du schon hast. Bei Widersprüchen gehen deren Worte und Dateien vor.]';

/** The words of people since a time that the task's agent has read, in the task and outside of it. Oldest first. */
export function knownSince(engine: WordsEngine, taskId: string, time: Timestamp): Said[] {
  const toTask = engine.store
    .messagesForTask(taskId)
    .filter(({ author, created }) => author === 'human' && created > time);
  const outside = readOutside(engine, taskId, time).filter(
    ({ id }) => !toTask.some((said) => said.id === id),
  );
  return [...toTask, ...outside].sort((a, b) => (a.created < b.created ? -1 : 1));
}

/** The words since a time with which an action of the task was held back. */
export function readOutside(engine: WordsEngine, taskId: string, time: Timestamp): Said[] {
  const { chats, results, until } = readerOf(engine, taskId);
  return saidAfter(engine, chats, [time, Number.POSITIVE_INFINITY], { taskIds: results }).filter(
    ({ created }) => until !== null && created <= until[0],
  );
}

function readerOf(engine: WordsEngine, taskId: string): Reader {
  const { store } = engine;
  const task = mustTask(engine, taskId);
  const read = fields(parseJson(store.readSetting(READ_KEY + taskId)?.value));
  const step = stepOfTask(store, taskId);
  const mission = step && readMission(store, step.missionId);
  return {
    chats: chatsOfTask(engine, task),
    results: mission ? resultTasks(mission, step.stepId) : [],
    // The agent that created the task had read everything until then.
    until: [textOf(read.until) || task.created, Number.POSITIVE_INFINITY],
    elsewhere: null,
    quoted: [],
    told: fields(read.told) as Reader['told'],
  };
}
