/** Stores the end of a run, and does what follows from it: artifact, output files, project commit and write-back. */

import { relative } from 'node:path';
import { HARNESSES } from '@norv/shared/harness';
import type { TaskStatus } from '@norv/shared/records/task';
import { attempt as tryStep } from '#db/attempt.ts';
import { retryUntilStored } from '#db/outage.ts';
import { limitOf, type RunEnd } from '#runtime/adapter.ts';
import { emitCosts, tellPeople } from '#services/announce.ts';
import { estimatedUsage } from '#services/budget/estimates.ts';
import { canSpendMore } from '#services/budget/settings.ts';
import { ownerOnlyChat, taskLimitText } from '#services/budget/texts.ts';
import { replacementName } from '#services/harness/order/switch-note.ts';
import { runReturned } from '#services/node/hub/run-files.ts';
import { filesIn } from '#services/projects/written-files.ts';
import { isSilent } from '#services/wake-ups.ts';
import { signInStep } from '../cards/after-sign-in.ts';
import { PAUSE } from '../cards/texts.ts';
import { placeOf } from '../files.ts';
import { projectOf } from '../folders.ts';
import { commitTaskFiles } from '../project-commit.ts';
import {
  addWaitingPrompt,
  externalHoldKey,
  isMarkedStopped,
  markPreparing,
  NOT_REJECTED,
  promptsToKeep,
  queuedPrompts,
  queuePrompt,
  returnPrompts,
  unmarkPreparing,
  waitingPrompts,
} from '../prompts.ts';
import type { TasksEngine } from '../state.ts';
import { addStep, postLine } from '../status.ts';
import { readSupplements } from '../supplements/list.ts';
import { storeSession } from './events.ts';
import { type EndFacts, outcomeOf, STOPPED } from './outcome.ts';
import type { Attempt, EarlyEnd, FinishedRun, Outcome, WorkRun } from './record.ts';

const RETRIES_MAX = 2;
/** The last message of the run is searched among this many of the chat's newest messages. */
const RECENT_MESSAGES = 50;

export async function endBeforeHarness(
  engine: TasksEngine,
  attempt: Attempt,
  runId: string | null,
  early: EarlyEnd,
): Promise<void> {
  const { store, tasks, externalBudget } = engine;
  const { taskId } = attempt;
  const { outcome } = await retryUntilStored(() => {
    const end: EarlyEnd = attempt.stop.aborted ? STOPPED : early;
    const write = () => {
      if (end.outcome) writeOutcome(engine, attempt, end.outcome);
      unmarkPreparing(store, taskId);
    };
    if (runId === null) store.transaction(write);
    else engine.closeRun(runId, attempt.agentId, end.runEnd ?? null, write);
    return end;
  });
  if (outcome?.waitsFor === 'budget') {
    externalBudget.whenFree(externalHoldKey(taskId), () =>
      tasks.start(taskId, '', { onlyIfWaitingFor: 'budget' }),
    );
  }
}

/**
 * Handles the end of a run whose harness or model has no quota left. If another one can take over, closes this
 * attempt's run record and returns true. A run that wrote text or called a tool is never repeated, because it may have
 * had an effect.
 */
export async function retriesOnNextHarness(engine: TasksEngine, finished: FinishedRun): Promise<boolean> {
  const { harnessOrder } = engine;
  const { run, end } = finished;
  const limit = end && limitOf(end);
  if (!limit) return false;
  tryStep('Kontingent vermerken', () => harnessOrder.markExhausted(run.agent.harness, limit));
  if (finished.hadActivity || run.retries >= RETRIES_MAX || run.stop.aborted) return false;
  if (harnessOrder.resolve(run.storedAgent, run.forOwner).harness === null) return false;

  await retryUntilStored(() =>
    engine.closeRun(run.runId, run.agentId, bookableEnd(engine, finished, 'Kontingent erschöpft'), () =>
      keepPromptsForNextRun(engine, run),
    ),
  );
  console.warn(
    `[norvd] ${run.agent.name}: ${HARNESSES[run.agent.harness].name}-Kontingent erschöpft vor dem ersten Schritt — Auftrag wird wiederholt`,
  );
  return true;
}

/** Stores costs, run record, closing text and status in one transaction, and queues a follow-up run if one is due. */
export async function endRun(engine: TasksEngine, finished: FinishedRun): Promise<void> {
  const { store } = engine;
  const { run, end, closingText, session } = finished;
  const { taskId, runId, context } = run;
  const nextPrompt = await retryUntilStored(() =>
    engine.closeRun(runId, run.agentId, bookableEnd(engine, finished, 'ohne Ergebnis beendet'), () => {
      if (session) storeSession(engine, run, session);
      // A laptop that was closed after the result keeps back no files if all steps' files had come by then.
      const { machine, fetchedSteps, toolSteps = 0 } = context;
      if (machine?.closed && fetchedSteps === toolSteps) runReturned(store, machine.deviceId, runId);
      if (!isSilent(closingText)) postLine(engine, run, { author: 'agent', text: closingText, runId });
      const outcome = outcomeOf(endFacts(engine, finished));
      const wasCutOff = end?.type !== 'done' && !context.timedOut && !context.pauseEnforced;
      const isFlagged = end?.type === 'error' && end.fault === 'flagged';
      const kept = isFlagged ? withoutPeoplesWords(engine, run) : run;
      if (wasCutOff && !finished.hadActivity) keepPromptsForNextRun(engine, kept);
      // A closed laptop counts as connected for a while, and an answer that is sent to it in that time is lost.
      if (wasCutOff && outcome.status !== 'done' && outcome.status !== 'cancelled') {
        const unread = context.news.allUnread().filter((text) => text !== PAUSE);
        for (const text of unread) addWaitingPrompt(store, taskId, { from: 'norv', text });
      }
      if (context.pauseEnforced && outcome.status === 'waiting') {
        addWaitingPrompt(store, taskId, { from: 'norv', text: NOT_REJECTED });
      }
      writeOutcome(engine, run, outcome);
      // A person's pause has held back the messages behind this run. The run ended by itself, so nobody continues it.
      const isPausedTooLate = end?.type === 'done' && isMarkedStopped(store, taskId);
      const holdsMessages =
        isPausedTooLate && waitingPrompts(store, taskId).some(({ from }) => from !== 'norv');
      // After a kill, the next start of the daemon begins the run that reads them.
      if (holdsMessages) markPreparing(store, taskId);
      return outcome.followUp ?? (holdsMessages ? '' : null);
    }),
  );
  if (nextPrompt !== null) engine.tasks.start(taskId, nextPrompt);
}

/** Keeps the prompts for the next run, because this harness failed before it used them. */
export function keepPromptsForNextRun({ store }: TasksEngine, attempt: Attempt): void {
  const { taskId } = attempt;
  if (store.task(taskId)?.status === 'cancelled') return;
  returnPrompts(store, taskId, promptsToKeep(attempt));
}

/**
 * Returns the run without the words that people wrote for it, and leaves their messages out of later excerpts of the
 * chat. The vendor has refused these words, and would refuse every later run that reads them.
 */
function withoutPeoplesWords({ store }: TasksEngine, run: WorkRun): Attempt {
  const { chatId, taskId, startedAt } = run;
  const words = run.prompts.filter(({ from }) => from !== 'norv');
  const refused = store
    .messages(chatId, RECENT_MESSAGES, true)
    .filter((message) => message.author === 'human' && message.taskId === taskId)
    .filter(
      ({ created, text }) => created >= startedAt || words.some((prompt) => prompt.text.includes(text)),
    );
  const messageIds = refused.map(({ id }) => id);
  store.leaveOutRefused(chatId, messageIds);
  return { ...run, prompts: run.prompts.filter(({ from }) => from === 'norv'), supplements: [] };
}

/**
 * Whether a person has only written to a finished task, and its result stays. Nothing that waited for the result has to
 * learn of it again.
 */
export function keepsResult({ run: { task, prompts, context } }: FinishedRun): boolean {
  return task.status === 'done' && !context.result && prompts.every(({ from }) => from !== 'norv');
}

/**
 * The steps that follow after the end was stored. A failing step is logged, and changes neither the task nor the
 * others.
 */
export async function runFollowUps(
  engine: TasksEngine,
  finished: FinishedRun,
  status: TaskStatus,
): Promise<void> {
  const { run } = finished;
  const { store, memory, learning } = engine;
  const { taskId } = run;
  // Read this before the artifact is created, which may post another message.
  const messages = store
    .messages(run.chatId, RECENT_MESSAGES, true)
    .filter((message) => message.taskId === taskId);
  const lastMessage = messages.findLast(
    ({ author, created }) => author === 'agent' && created >= run.startedAt,
  );

  let artifactSource: string | null = null;
  if (status === 'done' && keepsResult(finished)) {
    const chat = store.chat(run.chatId);
    const question = messages.findLast(({ author }) => author === 'human') ?? null;
    // A vendor that has refused the words would refuse every later prompt that quotes them, too.
    if (chat && lastMessage && finished.end?.type === 'done') {
      const harvest = !engine.tasks.externalOrigin(taskId);
      tryStep('Nachricht ins Gedächtnis aufnehmen', () =>
        memory.indexPass(chat, question, lastMessage, { harvest }),
      );
    }
  } else if (status === 'done') {
    artifactSource = await logFailure('Artefakt aus dem Ergebnis', () => makeArtifact(engine, run));
    tryStep('Auftrag ins Gedächtnis aufnehmen', () => memory.indexTask(taskId));
    tryStep('Rückblick vormerken', () => learning.taskDone(taskId));
  }
  await logFailure('Ausgabeordner', () => showOutputs(engine, run, lastMessage?.id ?? null, artifactSource));
  await logFailure('Projekt sichern', () => commitProject(engine, run, status));
  await logFailure('Spiegel nach dem Lauf', () => writeBack(engine, run));
  emitCosts(engine, run.project?.project.id);
}

function writeOutcome(engine: TasksEngine, attempt: Attempt, outcome: Outcome): void {
  const { status, line, followUp, ...change } = outcome;
  engine.tasks.setStatus(attempt.taskId, status, change);
  if (line?.author === 'system') {
    const isBlocked = status === 'blocked';
    tellPeople(engine, attempt.chatId, line.text, { taskId: attempt.taskId, isBlocked });
  } else if (line) postLine(engine, attempt, line);
  if (followUp) queuePrompt(engine.store, attempt.taskId, { from: 'norv', text: followUp });
}

/** Returns the run's end event with costs: those that the harness reported, or else the last estimate. */
function bookableEnd({ store }: TasksEngine, finished: FinishedRun, defaultMessage: string): RunEnd {
  const { run, end, estimateUsd, session } = finished;
  if (end?.type === 'done') return end;
  const error = { ...end, type: 'error', message: end?.message || defaultMessage } as const;
  const sessionRef = end?.sessionRef ?? session?.ref ?? store.taskSessionRef(run.taskId);
  if (end?.usage || estimateUsd <= 0) return { ...error, sessionRef };
  return { ...error, usage: estimatedUsage(estimateUsd, run.agent.model), sessionRef };
}

/** Call once the run's costs are booked. */
function endFacts(engine: TasksEngine, { run, end, closingText, pauseReason }: FinishedRun): EndFacts {
  const { store, tasks, harnessOrder } = engine;
  const { taskId, context } = run;
  const { harness } = run.agent;
  const task = store.task(taskId) ?? run.task;
  const next = harnessOrder.resolve(run.storedAgent, run.forOwner);
  return {
    title: task.title,
    isCancelled: task.status === 'cancelled',
    end,
    context,
    hasOpenCards: tasks.hasOpenCards(taskId),
    signInStep: signInStep(engine, taskId),
    hasUntoldDecisions: queuedPrompts(store, taskId).some(({ card }) => card !== undefined),
    hasSupplements: readSupplements(store, taskId).length > 0,
    hasEarlierResult: store.resultCard(taskId) !== null,
    hasClosingText: closingText !== '',
    hasNothingToSay: closingText !== '' && isSilent(closingText),
    pauseReason,
    quota: {
      reason:
        harnessOrder.reason(harness) ??
        harnessOrder.modelReason(harness, run.agent.model) ??
        `${HARNESSES[harness].name}-Kontingent erschöpft`,
      replacement: next.harness && replacementName(run.agent, { harness: next.harness, model: next.model }),
    },
    canSpendMore: canSpendMore(store),
    hasSpent: store.costsForRuns([run.runId]) > 0,
    limitHint: taskLimitText(store, ownerOnlyChat(store, run.chatId), engine.now()),
  };
}

/** Turns the result's page into an artifact. Returns the absolute path of its source file, or null without one. */
async function makeArtifact(engine: TasksEngine, run: WorkRun): Promise<string | null> {
  const { store, artifacts } = engine;
  const { taskId, chatId, agentId, context } = run;
  const card = store.resultCard(taskId);
  const source = card?.files?.length ? artifacts.resultSource(taskId, card.files) : null;
  if (!card?.files || !source) return null;
  const notice = (text: string) => addStep(engine, context, 'artifact', 'read', text, 'auto');
  const { folder, path } = placeOf(context, source.path);
  const files = [{ ...source, path: relative(folder, path) }];
  const artifact = await artifacts.fromResult(agentId, { chatId, taskId }, folder, card.title, files, notice);
  return artifact ? path : null;
}

async function showOutputs(
  { media }: TasksEngine,
  run: WorkRun,
  messageId: string | null,
  skip: string | null,
): Promise<void> {
  if (!run.outputs) return;
  const { agentId, chatId, taskId } = run;
  const { dir, anchor, before } = run.outputs;
  const change = await media.changedOutputs(dir, anchor, before, new Set(skip ? [skip] : []));
  await media.outputs({ agentId, chatId, taskId }, messageId, dir, anchor, change);
}

/**
 * Commits all changes in the task's project. Before that, the agents that are still at work get commits of what they
 * have written so far, because the history would otherwise name this task's agent for it.
 */
async function commitProject(
  engine: TasksEngine,
  { project, agent, taskId }: WorkRun,
  status: TaskStatus,
): Promise<void> {
  if (!project) return;
  const { store, tasks, chatRun, projects } = engine;
  await chatRun.commitUnfinished();
  for (const { context } of tasks.state.active.values()) {
    const [other, place] = [store.agent(context.agentId), projectOf(engine, context.taskId)];
    if (!other || !place) continue;
    const files = filesIn(projects.folder(place), context.written);
    await commitTaskFiles(engine, other, { taskId: context.taskId, projectId: place.id }, '', files);
  }
  const note = status === 'done' ? '' : ` (${status})`;
  await commitTaskFiles(engine, agent, { taskId, projectId: project.project.id }, note);
}

/** Brings the changes in a mirrored project back to its device. */
async function writeBack(engine: TasksEngine, run: WorkRun): Promise<void> {
  const { mirroredProjectId: projectId, taskId } = run;
  if (!projectId) return;
  const text = run.gitRun
    ? await engine.projectGit.finishRun(projectId, taskId)
    : await engine.mirror.afterRun(projectId, taskId, run.startedAt);
  if (text) await retryUntilStored(() => postLine(engine, run, { author: 'system', text }));
}

async function logFailure<T>(label: string, step: () => T | Promise<T>): Promise<T | null> {
  try {
    return await step();
  } catch (error) {
    console.warn(`[norvd] ${label}`, error);
    return null;
  }
}
