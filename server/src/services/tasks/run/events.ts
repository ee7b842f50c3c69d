/** Turns a harness's events into the task's timeline, its current step and its live costs. */

import { truncate } from '@norv/shared/text';
import { skipDuringOutage } from '#db/outage.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { classify } from '#services/approval/policy/classify.ts';
import { storeEstimate } from '#services/budget/estimates.ts';
import { endInOurWords } from '#services/budget/texts.ts';
import { noteWritten } from '#services/projects/written-files.ts';
import { promptsToKeep, removeWaitingPrompts } from '../prompts.ts';
import { screenshotLater } from '../screen.ts';
import type { TasksEngine } from '../state.ts';
import { addStep, agentStepTool, failureText, masked, setCurrentStep, setLiveCost } from '../status.ts';
import type { Reading, StartedHarness, WorkRun } from './record.ts';

const NOTE_MAX = 600;
const OWN_TOOLS = 'mcp__norv__';
/** Tools that only deliver a result or ask for approval. Their calls do not count as steps of the work. */
const UNCOUNTED_TOOLS = [`${OWN_TOOLS}report_result`, `${OWN_TOOLS}request_approval`];

/**
 * The events that show that the previous tool call is over. A cost report does not, because it can arrive during a
 * call.
 */
const AFTER_CALL: ReadonlySet<RunEvent['type']> = new Set([
  'thinking',
  'text',
  'toolStart',
  'tool',
  'done',
  'error',
]);

/** The events that only a model that has read the prompt can cause, and the run's end, which returns unread prompts. */
const SIGNS_OF_READING: ReadonlySet<RunEvent['type']> = new Set(['text', 'tool', 'done', 'error']);

/** Reads the stream to its end. An exception cancels the harness and becomes the run's error. */
export async function readEvents(
  engine: TasksEngine,
  run: WorkRun,
  { handle, timer, systemHash }: StartedHarness,
): Promise<Reading> {
  const reading: Reading = { end: null, closingText: '', hadActivity: false, estimateUsd: 0, session: null };
  const showWait = waitingStep(engine, run);
  let isRead = false;
  let failure: string | null = null;
  const fail = (error: unknown) => {
    if (failure !== null) return;
    console.error('[norvd] Arbeitslauf fehlgeschlagen', error);
    failure = failureText(engine, run.taskId, error);
    handle.cancel();
  };

  try {
    for await (const event of handle.events) {
      try {
        timer.event(event);
        showWait(event);
        if (!isRead && SIGNS_OF_READING.has(event.type)) {
          isRead = true;
          skipDuringOutage(() => removeWaitingPrompts(engine.store, run.taskId, promptsToKeep(run)));
        }
        readEvent(engine, run, reading, event, systemHash);
      } catch (error) {
        // Keep reading, because the cancelled harness still reports its costs.
        fail(error);
      }
    }
  } catch (error) {
    fail(error);
  }

  const { end } = reading;
  return {
    ...reading,
    closingText: reading.closingText.trim(),
    end:
      failure === null
        ? endInOurWords(engine.store, run.chatId, end)
        : { type: 'error', message: failure, usage: end?.usage, sessionRef: end?.sessionRef },
  };
}

/**
 * Stores the session for the task's next run. Skipped if people have joined the round since this run began, because the
 * session then contains what only the round's creator may see.
 */
export function storeSession(
  { store, tasks }: TasksEngine,
  { agentId, taskId, key }: WorkRun,
  session: NonNullable<Reading['session']>,
): void {
  if (tasks.key(agentId, taskId) !== key) return;
  store.transaction(() => {
    store.updateTask(taskId, { sessionRef: session.ref });
    store.setSystemHash('task', taskId, session.systemHash);
  });
}

function readEvent(
  engine: TasksEngine,
  run: WorkRun,
  reading: Reading,
  event: RunEvent,
  systemHash: string,
): void {
  run.context.news.event(event);
  if (AFTER_CALL.has(event.type)) run.context.browserCallEnded?.();
  switch (event.type) {
    case 'text':
      reading.hadActivity = true;
      reading.closingText += event.delta;
      return;
    case 'tool':
      reading.hadActivity = true;
      writeNote(engine, run, reading.closingText);
      reading.closingText = '';
      recordToolCall(engine, run, event.name, event.input);
      return;
    case 'session': {
      const session = { ref: event.sessionRef, systemHash };
      reading.session = session;
      // If this fails during a storage outage, the end of the run stores the session.
      skipDuringOutage(() => storeSession(engine, run, session));
      return;
    }
    case 'compacted':
      if (!reading.session) return;
      // Without a fingerprint, the task's next run brings its instructions again. Null would mean a new session.
      reading.session = { ...reading.session, systemHash: '' };
      skipDuringOutage(() => reading.session && storeSession(engine, run, reading.session));
      return;
    case 'cost':
      reading.estimateUsd = event.usd;
      storeEstimate(engine, run.runId, {
        agentId: run.agentId,
        model: run.agent.model,
        sessionRef: engine.store.taskSessionRef(run.taskId),
        usd: event.usd,
      });
      setLiveCost(engine, run.taskId, event.usd * engine.daemonOptions.usdEur);
      return;
    case 'done':
    case 'error':
      reading.end = event;
      return;
    case 'ready':
    case 'thinking':
    case 'toolStart':
    case 'toolEnd':
    case 'waiting':
      return;
  }
}

/** Returns a function that shows in the task's step that the model cannot be reached, until it answers again. */
function waitingStep(engine: TasksEngine, { taskId, stop }: WorkRun): (event: RunEvent) => void {
  const { store } = engine;
  let replaced: { step: string | null; by: string } | null = null;
  return (event) => {
    if (event.type === 'waiting') {
      const task = store.task(taskId);
      if (stop.aborted || task?.status !== 'running') return;
      replaced = { step: replaced ? replaced.step : task.step, by: event.label };
      setCurrentStep(engine, taskId, event.label);
    } else if (replaced && AFTER_CALL.has(event.type)) {
      if (store.task(taskId)?.step === replaced.by) setCurrentStep(engine, taskId, replaced.step);
      replaced = null;
    }
  };
}

/** Records the text that the agent wrote before a tool call as a note in the timeline. */
function writeNote(engine: TasksEngine, { context, taskId }: WorkRun, text: string): void {
  const note = text.trim();
  if (note)
    addStep(engine, context, 'note', 'read', truncate(masked(engine, taskId, note), NOTE_MAX), 'auto');
}

function recordToolCall(engine: TasksEngine, run: WorkRun, name: string, input: unknown): void {
  const { store, tasks } = engine;
  const { context, runId, chatId, taskId, agentId } = run;
  if (!UNCOUNTED_TOOLS.includes(name)) context.toolSteps = (context.toolSteps ?? 0) + 1;
  noteWritten(context.written, name, input);
  // Codex and Grok don't ask before they use their shell.
  if (run.externalHarness && !run.external) {
    void engine.ownFolders.beforeCall({ runId, chatId, taskId }, null, name, input, true);
  }
  if (name.startsWith(OWN_TOOLS)) return;

  // Mask before creating the title: a title cuts texts, and a part of a secret would not be recognised later.
  const shown = store.maskedValue(input ?? {}, store.maskUser({ taskId }));
  const { effect, title, blocked } = classify(name, shown, tasks.classContext(agentId, taskId));
  // Calls with another effect are recorded by the approval check. The harness runs reading calls without asking it.
  if (!blocked && (effect === 'read' || name === 'Bash')) {
    addStep(engine, context, agentStepTool(name), effect, title, 'auto', shown);
  }
  if (name.startsWith('mcp__browser__')) {
    const ended = new Promise<void>((resolve) => {
      context.browserCallEnded = resolve;
    });
    screenshotLater(engine, context, title, ended);
  }
  // This event can arrive after the call's approval card, and must not replace the step that says what the task waits
  // for.
  if (!run.stop.aborted && store.task(taskId)?.status === 'running') setCurrentStep(engine, taskId, title);
}
