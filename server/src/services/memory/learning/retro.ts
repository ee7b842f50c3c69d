/** The retrospective of a finished task: what went wrong, and what the agent learns from it. */

import { fields, listOf } from '@norv/shared/json';
import type { MemoryEntry } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import { isUserId } from '@norv/shared/team/people';
import { singleLine } from '@norv/shared/text';
import { fenced } from '#prompts/result-block.ts';
import { sections } from '#prompts/text.ts';
import { emitMessage } from '#services/announce.ts';
import { userName } from '#services/people/profile.ts';
import { clean, modelJob } from '../model-job.ts';
import { shorten } from '../text.ts';
import type { LearningEngine } from '../types.ts';
import { finishedTask, type LearnableTask } from './finished-task.ts';
import { lessonsOf, topicState } from './lessons.ts';
import { LEARNING_BUDGET_USD, RETRO_SCHEMA, retroSystem } from './prompts.ts';
import { signals } from './signals.ts';
import { skillWorkshop } from './workshop.ts';

const EXISTING_LESSONS = 20;
const LESSONS_MAX = 2;
const LESSON_MAX = 240;
const TOPIC_MAX = 60;
const SUMMARY_MAX = 300;

const TAGS = ['result', 'signals', 'existing_lessons'];

/**
 * Runs the retrospective of a task. `next` is the person's next message in the chat. Without an available model, or if
 * the agent may not learn now, the task gets no mark `learned`, and the next start tries again.
 */
export async function retrospective(
  engine: LearningEngine,
  taskId: string,
  next: Message | null,
): Promise<'done' | 'no-harness'> {
  const { store } = engine;
  const finished = finishedTask(engine, taskId);
  if (!finished) return 'done';
  const { task, agent } = finished;
  const isAboutResult = next?.chatId === task.chatId && next.taskId !== taskId;
  const { lines, humanCorrected } = signals(engine, task, isAboutResult ? next : null);
  if (lines.length === 0) {
    if (store.markTaskLearned(taskId, false)) await skillWorkshop(engine, finished);
    return 'done';
  }

  const principal = store.principalOf(task.chatId);
  const existing = lessonsOf(engine, agent.id, principal, EXISTING_LESSONS);
  const result = await modelJob(engine, {
    chatId: task.chatId,
    system: retroSystem(peopleText(engine, principal)),
    prompt: store.mask(retroPrompt(engine, finished, lines, existing), store.maskUser({ taskId })),
    schema: RETRO_SCHEMA,
    maxBudgetUsd: LEARNING_BUDGET_USD,
  });
  if (result.status === 'no-harness') return 'no-harness';
  // The chat may have been deleted while the model was thinking, and a card there would stay unanswered.
  if (result.status === 'limit' || !finishedTask(engine, taskId)) return 'done';

  const answer = result.status === 'answered' ? result.answer : null;
  const corrected = humanCorrected || answer?.corrected === true;
  if (!store.markTaskLearned(taskId, corrected) || !answer) return 'done';
  const lessons = listOf(answer.lessons).slice(0, LESSONS_MAX);
  for (const lesson of lessons) learn(engine, finished, principal, lesson);
  store.audit('norv', 'learning.retro', taskId, {
    wentWell: clean(answer.went_well, SUMMARY_MAX),
    wentWrong: clean(answer.went_wrong, SUMMARY_MAX),
    lessons: lessons.length,
  });
  if (!corrected) await skillWorkshop(engine, finished);
  return 'done';
}

/** The people for whom the agent works, in the accusative. */
function peopleText({ store, groups }: LearningEngine, principal: string): string {
  if (isUserId(principal)) return userName(store, principal) ?? 'den Nutzer';
  return `die Runde (${groups.humanNames(principal)})`;
}

function retroPrompt(
  { store }: LearningEngine,
  { task, agent }: LearnableTask,
  lines: readonly string[],
  existing: readonly MemoryEntry[],
): string {
  const safe = (text: string) => fenced(text, ...TAGS);
  const card = store.resultCard(task.id);
  const result = card
    ? shorten(`${card.title}\n${card.content || '(kein Ergebnis)'}`, 3000)
    : '(kein Ergebnis)';
  const lessons = existing.map(({ id, text }) => `- [${id}] ${singleLine(text)}`).join('\n');
  return sections(
    safe(`Agent: ${singleLine(`${agent.name} (${agent.role})`)}`),
    safe(`Auftrag: ${singleLine(task.title)}`),
    task.description && safe(`Briefing:\n${shorten(task.description, 2000)}`),
    `<result>\n${safe(result)}\n</result>`,
    `<signals>\n${safe(lines.map((line) => `- ${line}`).join('\n'))}\n</signals>`,
    `<existing_lessons>\n${safe(lessons) || '(keine)'}\n</existing_lessons>`,
  );
}

/** Learns one lesson of the model's answer: silently, or by asking the person first. */
function learn(
  engine: LearningEngine,
  { task, agent }: LearnableTask,
  principal: string,
  lesson: unknown,
): void {
  const { learning, settings, store, tasks } = engine;
  const { from_human: isFromHuman, ...rest } = fields(lesson);
  const text = clean(rest.text, LESSON_MAX).replace(/^[-*] /, '');
  // Read the lessons again: one may have been undone while the model was thinking, or added by the same answer.
  const existing = lessonsOf(engine, agent.id, principal, EXISTING_LESSONS);
  if (!text || existing.some((known) => known.text.toLowerCase() === text.toLowerCase())) return;
  const topic = clean(rest.topic, TOPIC_MAX) || text;
  const state = topicState(engine, agent.id, principal, topic);
  if (state === 'rejected' || state === 'open') return;

  const { chatId } = task;
  const replaces = existing.find(({ id }) => id === rest.replaces)?.id ?? null;
  const external = tasks.externalOrigin(task.id);
  if (external || (isFromHuman === true && !replaces && state !== 'accepted')) {
    const origin = `Aus „${shorten(task.title, 80)}“`;
    const rationale = external
      ? `${origin}, einem Auftrag von außen — ich frage, bevor ich mir das merke.`
      : `${origin} — ich frage beim ersten Mal, bevor ich mir so etwas merke.`;
    const reference = { taskId: task.id, topic, replaces };
    settings.proposeLesson(agent, { chatId, taskId: task.id, external }, text, rationale, reference);
    learning.setTopic(agent.id, principal, topic, 'open');
    return;
  }
  const { id: entryId } = learning.saveLesson(agent, principal, { id: task.id, chatId }, text, replaces);
  const message = store.addMessage({
    chatId,
    author: 'agent',
    agentId: agent.id,
    taskId: task.id,
    card: { type: 'lesson', agentId: agent.id, taskId: task.id, entryId, text, status: 'active' },
  });
  emitMessage(engine, message, false);
}
