/** Proposes a skill when an agent has done several similar tasks well for the same person. */

import { fields, listOf, parseJson } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Task } from '@norv/shared/records/task';
import { isOwner, isUserId } from '@norv/shared/team/people';
import { cut, singleLine } from '@norv/shared/text';
import { memoize } from '#base/async/memoize.ts';
import { serializeFrontMatter } from '#base/files/front-matter.ts';
import { withoutDeliveryNote } from '#prompts/delivery-note.ts';
import { fenced } from '#prompts/result-block.ts';
import { sections } from '#prompts/text.ts';
import { emitMessage } from '#services/announce.ts';
import { answerText, clean, modelJob } from '../model-job.ts';
import { contentWords, shorten } from '../text.ts';
import type { LearningEngine } from '../types.ts';
import { finishedTask, isIncognitoWork, type LearnableTask } from './finished-task.ts';
import { lessonsOf } from './lessons.ts';
import { LEARNING_BUDGET_USD, SKILL_SCHEMA, SKILL_SYSTEM } from './prompts.ts';

/** How many similar tasks make a skill, the current one included. */
const SKILL_MIN_TASKS = 3;
const CLUSTER_MAX = 5;
const WINDOW_MS = 90 * 86_400_000;
const OFFERS_KEPT = 50;
const KEY_WORDS = 4;
const LESSONS_READ = 10;

const NAME_MAX = 60;
const DESCRIPTION_MAX = 400;
const BODY_MAX = 8000;
const SLUG_MAX = 50;

const TAGS = ['tasks', 'lessons'];

type TaskText = Pick<Task, 'id' | 'title' | 'description'>;

/**
 * Call for a task that went well. Posts a card with a proposed skill if it is the third of its kind, and only once per
 * topic.
 */
export async function skillWorkshop(engine: LearningEngine, { task, agent }: LearnableTask): Promise<void> {
  const { store, learning } = engine;
  const person = store.principalOf(task.chatId);
  if (!isUserId(person) || !learning.retroOn) return;
  // The skill library refuses to give a member's agent its first skill, because the agent would get a shell with it.
  if (!isOwner(person) && engine.skills.pluginCalls(agent.id, person).length === 0) return;
  const cluster = similarTasks(engine, task, agent, person);
  if (cluster.length < SKILL_MIN_TASKS) return;

  const key = clusterKey(cluster);
  const ids = cluster.map(({ id }) => id);
  if (!noteOffer(engine, agent, person, key, ids)) return;
  const result = await modelJob(engine, {
    chatId: task.chatId,
    system: SKILL_SYSTEM,
    prompt: store.mask(workshopPrompt(engine, agent, person, cluster), store.maskUser({ taskId: task.id })),
    schema: SKILL_SCHEMA,
    maxBudgetUsd: LEARNING_BUDGET_USD,
  });
  if (result.status !== 'answered' || !finishedTask(engine, task.id)) return;
  const name = clean(result.answer.name, NAME_MAX);
  const description = clean(result.answer.description, DESCRIPTION_MAX);
  const body = cut(answerText(result.answer.instructions).trim(), BODY_MAX);
  if (!name || !description || !body) return;

  const titles = cluster.slice(0, 3).map(({ title }) => `„${shorten(title, 50)}“`);
  const message = store.addMessage({
    chatId: task.chatId,
    author: 'agent',
    agentId: agent.id,
    taskId: task.id,
    card: {
      type: 'skill-proposal',
      agentId: agent.id,
      items: [
        {
          source: 'draft',
          ref: key,
          name,
          description,
          skillMd: skillMd(name, description, body),
          fromTasks: ids,
          trust: 'markdown_only',
          agentIds: [agent.id],
          givesShell: false,
          status: 'open',
        },
      ],
      status: 'open',
      rationale: `Ich habe ${cluster.length} ähnliche Aufträge für dich gut erledigt (${titles.join(', ')}). Daraus kann ich mir eine feste Anleitung machen — dann geht es beim nächsten Mal schneller und gleich so, wie du es willst. Sie gilt nur für dich.`,
    },
  });
  emitMessage(engine, message, true);
  store.audit(agent.id, 'learning.skill_proposed', message.id, { key, tasks: ids });
}

/** Whether two lists of different words share two of them, and half of the shorter list. */
export function similar(a: readonly string[], b: readonly string[]): boolean {
  const shared = a.filter((word) => b.includes(word)).length;
  return shared >= 2 && shared / Math.min(a.length, b.length) >= 0.5;
}

export function taskWords({ title, description }: TaskText): string[] {
  return contentWords(`${title} ${cut(withoutDeliveryNote(description ?? ''), 300)}`);
}

/** Returns the complete file of a skill. The name and the description may contain any characters. */
export function skillMd(name: string, description: string, body: string): string {
  const slug = cut(
    contentWords(name)
      .join('-')
      .replace(/[^a-z0-9äöüß-]/g, ''),
    SLUG_MAX,
  );
  const header = { name: slug || 'eigener-skill', description, norv_name: name };
  return serializeFrontMatter(header, `# ${name}\n\n${body}`, {
    fields: [['name'], ['description'], ['norv_name']],
    removes: () => false,
  });
}

/** Returns the task and up to four similar earlier ones that the person did not correct. */
function similarTasks(
  { store, memory, now }: LearningEngine,
  task: LearnableTask['task'],
  agent: Agent,
  person: string,
): TaskText[] {
  const words = taskWords(task);
  const principalOf = memoize((chatId: string) => store.principalOf(chatId));
  const since = new Date(now().getTime() - WINDOW_MS).toISOString();
  const others = store
    .doneTasksOf(agent.id, since)
    .filter(
      (other) =>
        other.id !== task.id &&
        other.corrected !== true &&
        principalOf(other.chatId ?? '') === person &&
        !isIncognitoWork({ memory }, other) &&
        similar(words, taskWords(other)),
    );
  return [task, ...others].slice(0, CLUSTER_MAX);
}

/** Returns a key from the words that two thirds of the tasks have in common. */
function clusterKey(cluster: readonly TaskText[]): string {
  const counts = new Map<string, number>();
  for (const word of cluster.flatMap(taskWords)) counts.set(word, (counts.get(word) ?? 0) + 1);
  const needed = Math.ceil((2 * cluster.length) / 3);
  const common = [...counts].flatMap(([word, count]) => (count >= needed ? [word] : []));
  return common.sort().slice(0, KEY_WORDS).join(' ') || (cluster[0]?.id ?? '');
}

/**
 * Records that a skill is proposed for these tasks. Returns false if there was such a proposal before. The record stays
 * even if posting the card fails.
 */
function noteOffer(
  { store }: LearningEngine,
  agent: Agent,
  person: string,
  key: string,
  tasks: readonly string[],
): boolean {
  const entry = `skill-offers:${agent.id}:${person}`;
  const offers = listOf(parseJson(store.readSetting(entry)?.value)).map(fields);
  const isKnown = offers.some(
    (offer) =>
      offer.key === key || listOf(offer.tasks).filter((id) => tasks.some((t) => t === id)).length >= 2,
  );
  if (isKnown) return false;
  store.writeSetting(entry, JSON.stringify([...offers, { key, tasks }].slice(-OFFERS_KEPT)));
  return true;
}

function workshopPrompt(
  engine: LearningEngine,
  agent: Agent,
  person: string,
  cluster: readonly TaskText[],
): string {
  const { store } = engine;
  const safe = (text: string) => fenced(text, ...TAGS);
  const results = store.resultCards(cluster.map(({ id }) => id));
  const tasks = cluster.map(({ id, title, description }, index) => {
    const result = results.get(id);
    return [
      `## Auftrag ${index + 1}: ${singleLine(title)}`,
      ...(description ? [`Briefing: ${shorten(description, 800)}`] : []),
      `Ergebnis: ${result ? shorten(`${result.title}\n${result.content}`, 1500) : ''}`,
    ].join('\n');
  });
  const lessons = lessonsOf(engine, agent.id, person, LESSONS_READ).map(
    ({ text }) => `- ${singleLine(text)}`,
  );
  return sections(
    safe(`Agent: ${singleLine(`${agent.name} (${agent.role})`)}`),
    `<tasks>\n${safe(tasks.join('\n\n'))}\n</tasks>`,
    `<lessons>\n${safe(lessons.join('\n')) || '(keine)'}\n</lessons>`,
  );
}
