/** Lessons as memory facts: their topics, their undo, and the block with which they reach the agent's runs. */

import { fields, parseJson } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { MemoryEntry } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import { isUserId } from '@norv/shared/team/people';
import { cut, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { fenced } from '#prompts/result-block.ts';
import { changeCard } from '#services/announce.ts';
import { listFacts } from '../facts/rows.ts';
import { contentWords, formatDateDe, shorten } from '../text.ts';
import type { LearningEngine } from '../types.ts';
import { taskTitles } from './task-titles.ts';

const LESSONS_READ = 40;
const MAX_LESSONS_IN_RUN = 6;
const IMPORTANCE = 4;

const TOPIC_STATES = ['open', 'accepted', 'rejected'] as const;
/** The state of a topic: a card with a lesson on it is `open`, or a person has accepted or rejected one. */
export type TopicState = (typeof TOPIC_STATES)[number];

const TOPIC_WORDS = 4;
const TOPIC_KEY_MAX = 40;

/** The agent's valid lessons for exactly this person or round, newest first. */
export function lessonsOf(
  engine: LearningEngine,
  agentId: string,
  principal: string,
  limit = LESSONS_READ,
): MemoryEntry[] {
  return listFacts(engine, { agentId, kind: 'lesson', owner: principal, limit });
}

export function saveLesson(
  { memory }: LearningEngine,
  agent: Agent,
  principal: string,
  task: { id: string; chatId: string },
  text: string,
  replaces: string | null,
): MemoryEntry {
  return memory.createFact({
    scope: 'agent',
    agentId: agent.id,
    kind: 'lesson',
    text,
    importance: IMPORTANCE,
    sourceType: 'review',
    sourceRef: task.id,
    chatId: task.chatId,
    replaces,
    userId: principal,
  });
}

// Topics

export function setTopic(
  { store }: LearningEngine,
  agentId: string,
  principal: string,
  topic: string,
  state: TopicState,
): void {
  store.writeSetting(topicEntry(agentId, principal, topic), state);
}

export function topicState(
  { store }: LearningEngine,
  agentId: string,
  principal: string,
  topic: string,
): TopicState | null {
  const value = store.readSetting(topicEntry(agentId, principal, topic))?.value;
  return TOPIC_STATES.find((state) => state === value) ?? null;
}

/** Returns a key that is equal for topics with the same words, in any order. */
export function topicKey(topic: string): string {
  const words = contentWords(topic).slice(0, TOPIC_WORDS).sort();
  return words.join(' ') || cut(topic.trim().toLowerCase(), TOPIC_KEY_MAX);
}

function topicEntry(agentId: string, principal: string, topic: string): string {
  return `lesson-topic:${agentId}:${principal}:${topicKey(topic)}`;
}

// Undo

/** Deletes the lesson of a card. The lesson that it had refined becomes valid again. */
export function undoLesson(engine: LearningEngine, messageId: string): Message {
  const { store, memory } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'lesson') throw new HttpError(404, 'Nichts Gelerntes gefunden');
  if (card.status === 'undone') throw new HttpError(409, 'Schon rückgängig gemacht');
  const lesson = memory.fact(card.entryId);
  const isOwn =
    lesson?.kind === 'lesson' &&
    lesson.userId === store.principalOf(message.chatId) &&
    lesson.agentId === card.agentId;
  if (isOwn) memory.undoLesson(lesson.id);
  return changeCard(engine, messageId, { ...card, status: 'undone' });
}

// In prompts

/** The tags of the prompt around the block. They are removed from lessons, so that no lesson can open or close one. */
const TAGS = [
  'lessons',
  'memories',
  'now',
  'news',
  'open_tasks',
  'recently_done',
  'routines',
  'commitments',
  'live_artifacts',
  'group',
  'wake_up',
  'result',
];

/** The block with the lessons that fit the query best. Empty without lessons. */
export function lessonsBlock(
  { store }: LearningEngine,
  lessons: readonly MemoryEntry[],
  principal: string,
  query: string,
): string {
  if (lessons.length === 0) return '';
  const chosen = bestLessons(lessons, query);
  const titles = taskTitles(store, chosen);
  const lines = chosen.map(({ text, sourceRef, validFrom }) => {
    const title = titles.get(sourceRef ?? '');
    const source = title === undefined ? '' : `aus „${shorten(title, 60)}“, `;
    return fenced(`- ${singleLine(text)} (${source}${formatDateDe(validFrom)})`, ...TAGS);
  });
  const audience = isUserId(principal) ? 'für diesen Menschen' : 'in dieser Runde';
  const note = `Was du aus früheren Aufträgen ${audience} gelernt hast. Halte dich daran, solange der Nutzer nichts anderes sagt.`;
  return [`<lessons note="${note}">`, ...lines, '</lessons>'].join('\n');
}

/** Returns the lessons, newest first. If there are too many, those that share the most words with the query. */
function bestLessons(lessons: readonly MemoryEntry[], query: string): readonly MemoryEntry[] {
  if (lessons.length <= MAX_LESSONS_IN_RUN) return lessons;
  const wanted = new Set(contentWords(query));
  const score = ({ text }: MemoryEntry) => contentWords(text).filter((word) => wanted.has(word)).length;
  return lessons
    .map((lesson) => ({ lesson, score: score(lesson) }))
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_LESSONS_IN_RUN)
    .map(({ lesson }) => lesson);
}

/**
 * Returns the block for a chat turn, or an empty text if the session has already read these lessons. A session has read
 * them only if that run ended successfully. The first run of a session has no session id yet, so its run id is stored
 * instead.
 */
export function chatBlock(
  engine: LearningEngine,
  agentId: string,
  chatId: string,
  { sessionRef, query, runId }: { sessionRef: string | null; query: string; runId: string },
): string {
  const { store } = engine;
  const principal = store.principalOf(chatId);
  const lessons = lessonsOf(engine, agentId, principal);
  if (lessons.length === 0) return '';

  const text = lessonsBlock(engine, lessons, principal, query);
  const hash = `${text.length}:${lessons.map(({ id }) => id).join()}`;
  const key = `lessons:${chatId}:${agentId}`;
  const stored = store.readSetting(key)?.value;
  const isRead = sessionRef !== null && hasRead(engine, fields(parseJson(stored)), sessionRef, hash);
  const state = JSON.stringify({ session: sessionRef ?? '', hash, ...(!isRead && { runId }) });
  // If the disk is full, the next turn just gets the lessons again.
  if (state !== stored) skipDuringOutage(() => store.writeSetting(key, state));
  return isRead ? '' : text;
}

function hasRead(
  { store }: LearningEngine,
  seen: Record<string, unknown>,
  sessionRef: string,
  hash: string,
): boolean {
  if (seen.hash !== hash) return false;
  if (typeof seen.runId !== 'string') return seen.session === sessionRef;
  return [sessionRef, ''].includes(String(seen.session)) && store.runStatus(seen.runId) === 'done';
}
