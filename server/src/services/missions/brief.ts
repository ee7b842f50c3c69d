/** Builds the task description and the context for the agent of a step. */

import type { Mission, MissionStep } from '@norv/shared/records/mission';
import { RESULT_REQUEST } from '@norv/shared/tasks';
import { CEO_ID } from '@norv/shared/team/people';
import { inertLine, resultBlock, WHOLE_RESULT_MAX } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import type { MissionsEngine } from './state.ts';

type BriefEngine = Pick<MissionsEngine, 'store' | 'chatExcerpt' | 'tasks'>;

const EXCERPT_MESSAGES = 8;
/**
 * The most characters of all results together. The task's description is a part of the agent's instructions, and a
 * harness does not start if these have more than 128 KiB.
 */
const RESULTS_MAX = 60_000;
const END_MISSING = 'Das Ende dieses Ergebnisses fehlt hier. Sag das, wenn es darauf ankommt.';

interface EarlierResult {
  heading: string;
  content: string;
  files: readonly string[];
}

/** The description of the step's task: the order, its place in the mission, and the results that it builds on. */
export function briefFor(engine: BriefEngine, mission: Mission, step: MissionStep): string {
  const { goal, criteria, assumptions, steps } = mission;
  const live = steps.filter(({ status }) => status !== 'dropped');
  const place = live.findIndex(({ id }) => id === step.id) + 1;
  const results = step.dependsOn.flatMap((id) => {
    const before = steps.find((candidate) => candidate.id === id);
    return before ? (resultOf(engine, mission, before) ?? []) : [];
  });
  const max = longestPart(results);
  return sections(
    step.brief,
    `Das ist Schritt ${place} von ${live.length} im Vorhaben „${goal}“.`,
    lines('Fertig ist das Vorhaben, wenn:', ...criteria.map((criterion) => `- ${criterion}`)),
    assumptions.length > 0 && lines('Annahmen:', ...assumptions.map((assumption) => `- ${assumption}`)),
    results.length > 0 &&
      sections('Ergebnisse der Schritte davor:', ...results.map((result) => resultText(result, max))),
    RESULT_REQUEST,
  );
}

/** The excerpt that the step's task gets from the conversation in which the mission was given. */
export function contextFor(engine: BriefEngine, { chatId }: Mission): string {
  return lines(
    `Von ${ceoName(engine)} (CEO) für ein Vorhaben geplant. Auszug aus seinem Gespräch mit dem Nutzer:`,
    engine.chatExcerpt(chatId, EXCERPT_MESSAGES),
  );
}

export function ceoName({ store }: Pick<BriefEngine, 'store'>): string {
  return store.agent(CEO_ID)?.name ?? 'CEO';
}

/** The length to which long results are shortened so that all fit. */
function longestPart(results: readonly EarlierResult[]): number {
  let max = WHOLE_RESULT_MAX;
  const total = () => results.reduce((sum, { content }) => sum + Math.min(content.length, max), 0);
  while (total() > RESULTS_MAX) max = Math.floor(max * 0.9);
  return max;
}

/** Quotes a finished step's result, marked as data because it may contain text from strangers. */
function resultText({ heading, content, files }: EarlierResult, max: number): string {
  return lines(
    heading,
    resultBlock(content, max),
    content.length > max && END_MISSING,
    files.length > 0 && `Dateien: ${files.join(', ')}`,
  );
}

function resultOf(
  engine: BriefEngine,
  mission: Mission,
  { taskId, title, agentName }: MissionStep,
): EarlierResult | null {
  const { store, tasks } = engine;
  const task = taskId ? store.task(taskId) : null;
  if (!task || !store.inContext(task.chatId, store.principalOf(mission.chatId))) return null;
  const result = store.resultCard(task.id);
  if (!result) return null;
  const { usable } = tasks.sharedFiles(task, result.files ?? []);
  const heading = `### ${inertLine(title)} (${inertLine(agentName)}): ${inertLine(result.title)}`;
  return { heading, content: result.content, files: usable };
}
