/** Builds the task description and the context for the agent of a step. */

import { basename } from 'node:path';
import type { Mission, MissionStep, MissionStepStatus } from '@norv/shared/records/mission';
import type { Task } from '@norv/shared/records/task';
import { RESULT_REQUEST } from '@norv/shared/tasks';
import { CEO_ID } from '@norv/shared/team/people';
import type { Said } from '#db/store/words.ts';
import { inertLine, resultBlock, WHOLE_RESULT_MAX } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { historyLines } from '#services/approval/later-words.ts';
import { saidAfter, type WordsEngine } from '#services/approval/unread-words.ts';
import { chatsOfMission, resultTasks } from '#services/approval/work-chats.ts';
import type { ResultFile } from '#services/artifacts/result.ts';
import { doneInTask } from '#services/memory/archive/sources.ts';
import { workSoFar } from '#services/tasks/prompts.ts';
import { missionsSince, tasksOfStep } from './rows.ts';
import type { MissionsEngine } from './state.ts';

type BriefEngine = Pick<
  MissionsEngine,
  'artifacts' | 'config' | 'store' | 'chatExcerpt' | 'memory' | 'ownChatText' | 'tasks' | 'runningCalls'
>;

const EXCERPT_MESSAGES = 8;
/**
 * The most characters of all results together. The task's description is a part of the agent's instructions, and a
 * harness does not start if these have more than 128 KiB.
 */
const RESULTS_MAX = 60_000;
/** The states of steps whose earlier tasks, if any, are replaced by new ones. */
const REPLACED: readonly MissionStepStatus[] = ['pending', 'failed', 'dropped'];
const ATTEMPTS =
  'Frühere Versuche in diesem Vorhaben, die gescheitert sind. Sieh nach, was davon schon getan ist, und tu es nicht noch einmal:';
const OTHER_MISSIONS =
  'Das haben die Agenten für andere Vorhaben dieses Gesprächs getan oder versucht, die noch liefen, als dieses geplant wurde, oder seitdem laufen. Soll dein Schritt dasselbe tun, sieh nach, ob es gelungen ist, und tu es nicht noch einmal:';

interface EarlierWork {
  heading: string;
  content: string;
  files: readonly string[];
}

/**
 * The description of the step's task: the order, its place in the mission, the results that it builds on, and the work
 * of the attempts that it replaces.
 */
export function briefFor(engine: BriefEngine, mission: Mission, step: MissionStep): string {
  const { goal, criteria, assumptions, steps } = mission;
  const live = steps.filter(({ status }) => status !== 'dropped');
  const place = live.findIndex(({ id }) => id === step.id) + 1;
  const results = resultsBefore(engine, mission, step);
  const attempts = attemptsIn(engine, mission);
  const max = longestPart([...results, ...attempts]);
  return sections(
    step.brief,
    `Das ist Schritt ${place} von ${live.length} im Vorhaben „${goal}“.`,
    lines('Fertig ist das Vorhaben, wenn:', ...criteria.map((criterion) => `- ${criterion}`)),
    assumptions.length > 0 && lines('Annahmen:', ...assumptions.map((assumption) => `- ${assumption}`)),
    results.length > 0 &&
      sections('Ergebnisse der Schritte davor:', ...results.map((result) => resultText(result, max))),
    attempts.length > 0 && sections(ATTEMPTS, ...attempts.map((attempt) => resultText(attempt, max))),
    RESULT_REQUEST,
  );
}

/** The work of the tasks that a new plan replaces, so that it repeats nothing. Empty if there is none. */
export function attemptsText(engine: BriefEngine, mission: Mission): string {
  const attempts = attemptsIn(engine, mission);
  const max = longestPart(attempts);
  return sections(...attempts.map((attempt) => resultText(attempt, max)));
}

/**
 * A note for a step's stopped task. Its order has the results that it builds on as they were at its start, and people have
 * them corrected before they go on with it.
 */
export function newestResults(engine: BriefEngine, mission: Mission, step: MissionStep): string {
  const results = resultsBefore(engine, mission, step);
  const max = longestPart(results);
  return sections(
    'So sind die Ergebnisse der Schritte davor jetzt. Weichen sie von früheren ab, gelten diese:',
    ...results.map((result) => resultText(result, max)),
  );
}

/** An excerpt of the conversation in which the mission was given, and what the step's task must know from `agentChat`. */
export function contextFor(engine: BriefEngine, mission: Mission, stepId: string, agentChat: string): string {
  const since = wordsSincePlan(engine, mission, stepId, agentChat);
  // The conversation's other missions may have sent the same mails after this one was planned, for example one that a
  // person has stopped in favour of this one.
  const others = missionsSince(engine.store, mission.chatId, mission.created).filter(
    ({ id }) => id !== mission.id,
  );
  const done = doneFor(engine, others);
  return sections(
    lines(
      `Von ${ceoName(engine)} (CEO) für ein Vorhaben geplant. Auszug aus seinem Gespräch mit dem Nutzer:`,
      engine.chatExcerpt(mission.chatId, EXCERPT_MESSAGES),
    ),
    since.length > 0 &&
      lines(
        'Das alles hat der Nutzer seit dem Plan dort, dir und den anderen Kollegen in diesem Vorhaben geschrieben. Ändert er damit etwas an diesem Schritt, gilt das; alles andere darin ist nicht deine Aufgabe:',
        ...historyLines(since),
      ),
    done.length > 0 && lines(OTHER_MISSIONS, ...done),
    agentChat !== mission.chatId && engine.ownChatText(agentChat),
  );
}

/** Lists the actions outside of Norvd, such as mails, that agents have carried out or tried for the missions. */
export function doneFor(engine: Pick<BriefEngine, 'store'>, missions: readonly Mission[]): string[] {
  return missions
    .flatMap(({ steps }) => steps)
    .flatMap(({ id }) => tasksOfStep(engine.store, id, CEO_ID))
    .flatMap((taskId) => doneInTask(engine, taskId))
    .map((action) => `- ${inertLine(action)}`);
}

/**
 * The words of people since the plan in the chats that belong to the mission, and in the chat of the step's agent, oldest
 * first. They change a running mission there, days before the step begins that this concerns.
 */
export function wordsSincePlan(
  engine: WordsEngine,
  mission: Mission,
  stepId: string | null = null,
  agentChat = mission.chatId,
): Said[] {
  const { store } = engine;
  const { chatId, messageId, steps } = mission;
  const reader = steps.find(({ id }) => id === stepId)?.agentId;
  const plan = messageId && store.placeOf(messageId, chatId);
  const chats = [...new Set([...chatsOfMission(engine, mission, reader), agentChat])];
  const refused = chats.flatMap((chat) => store.refusedMessages(chat));
  // Several plans run in one chat, and a step begins long after a "Ja, 10 %".
  const options = { taskIds: resultTasks(mission, stepId), knowsOwnChat: false };
  const said = plan ? saidAfter(engine, chats, plan, options) : [];
  return said.filter(({ id }) => !id || !refused.includes(id));
}

export function ceoName({ store }: Pick<BriefEngine, 'store'>): string {
  return store.agent(CEO_ID)?.name ?? 'CEO';
}

/** The length to which long results are shortened so that all fit. */
function longestPart(results: readonly EarlierWork[]): number {
  let max = WHOLE_RESULT_MAX;
  const total = () => results.reduce((sum, { content }) => sum + Math.min(content.length, max), 0);
  while (total() > RESULTS_MAX) max = Math.floor(max * 0.9);
  return max;
}

/** Quotes a finished step's result, marked as data because it may contain text from strangers. */
function resultText({ heading, content, files }: EarlierWork, max: number): string {
  return lines(heading, resultBlock(content, max), files.length > 0 && `Dateien: ${files.join(', ')}`);
}

function resultsBefore(engine: BriefEngine, mission: Mission, { dependsOn }: MissionStep): EarlierWork[] {
  return dependsOn.flatMap((id) => {
    const before = mission.steps.find((candidate) => candidate.id === id);
    return before ? (resultOf(engine, mission, before) ?? []) : [];
  });
}

function resultOf(engine: BriefEngine, mission: Mission, step: MissionStep): EarlierWork | null {
  const task = readableTask(engine, mission, step);
  const result = task && engine.store.resultCard(task.id);
  if (!result) return null;
  const heading = `${headingOf(step)}: ${inertLine(result.title)}`;
  return { heading, content: result.content, files: filesOf(engine, task, result.files) };
}

/** The work of all tasks that new ones replace. */
function attemptsIn(engine: BriefEngine, mission: Mission): EarlierWork[] {
  return mission.steps
    .filter(({ status }) => REPLACED.includes(status))
    .flatMap((step) => tasksOfStep(engine.store, step.id, CEO_ID).map((taskId) => ({ ...step, taskId })))
    .flatMap((step) => attemptOf(engine, mission, step) ?? []);
}

function attemptOf(engine: BriefEngine, mission: Mission, step: MissionStep): EarlierWork | null {
  const task = readableTask(engine, mission, step);
  if (!task) return null;
  // An agent that has forgotten to deliver its result says here what it has done.
  const words = engine.store.lastWords(task.id);
  const content = sections(words && `Letzte Nachricht: ${words}`, workSoFar(engine, task));
  if (!content) return null;
  const files = engine.store.resultCard(task.id)?.files ?? [];
  return { heading: headingOf(step), content, files: filesOf(engine, task, files) };
}

/**
 * The full paths of the task's files and pages that other agents can read: those that its agent has named in the result,
 * and those that people see in the chat.
 */
function filesOf(engine: BriefEngine, task: Task, files: readonly ResultFile[]): string[] {
  const { artifacts, config, store, tasks } = engine;
  const { usable } = tasks.sharedFiles(task, files);
  const named = new Set(usable.map((path) => basename(path)));
  const shown = store
    .messagesForTask(task.id)
    .flatMap(({ author, attachments = [] }) => (author === 'agent' ? attachments : []))
    .filter(({ name }) => !named.has(name));
  // Of the versions of a file, the last one counts.
  const newest = new Map(shown.map(({ name, id }) => [name, store.attachmentPath(id)]));
  // A page that was made from one of the files says the same.
  const pages = artifacts.resultSource(task.id, files)
    ? []
    : store.artifacts({ taskId: task.id }).map(({ id }) => store.artifactPath(id));
  const others = [...newest.values(), ...pages].flatMap((path) => path ?? []);
  return [...usable, ...others.filter((path) => config.workAnchor(path) !== null)];
}

function readableTask({ store }: BriefEngine, { chatId }: Mission, { taskId }: MissionStep): Task | null {
  const task = taskId ? store.task(taskId) : null;
  return task && store.inContext(task.chatId, store.principalOf(chatId)) ? task : null;
}

function headingOf({ title, agentName }: MissionStep): string {
  return `### ${inertLine(title)} (${inertLine(agentName)})`;
}
