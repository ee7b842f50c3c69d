/**
 * Cards on which an agent waits for a person: approvals, questions, takeovers and app requests.
 *
 * A tool call registers its wait here before the card is emitted. The wait ends with a decision (`decide.ts`,
 * `approval.ts`), with a message written instead (`replace.ts`), with a timeout or with an abort.
 *
 * A decision is stored in one transaction and emitted after the commit. It then either resumes the waiting calls or
 * starts one continuation, never both. The first decision counts; a second one is refused with 409.
 */

import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { isActionOnPage } from '#services/computers/browser-tools/needed-page.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { runReturned } from '#services/node/hub/run-files.ts';
import { fetchFiles } from '../files.ts';
import type { RunContext } from '../state.ts';
import { addStep } from '../status.ts';
import type { CardOutcome } from '../types.ts';
import { NO_CARD_YET, PAUSE } from './texts.ts';

export type Resolver = (outcome: CardOutcome) => void;

/** The tool calls that wait for a card. After a restart there are none, so every decision then starts a new run. */
export class CardWaits {
  readonly #engine: Pick<Engine, 'daemonOptions'>;
  /**
   * The functions that end the waits, by the card's message id. Several calls can wait for one app request. An entry is
   * never an empty set.
   */
  readonly #waiting = new Map<string, Set<Resolver>>();

  constructor(engine: Pick<Engine, 'daemonOptions'>) {
    this.#engine = engine;
  }

  /** Waits for the card. The wait is registered when this function returns its promise. */
  wait(messageId: string, signal: AbortSignal): Promise<CardOutcome> {
    if (signal.aborted) return Promise.resolve({ kind: 'aborted' });
    return new Promise((resolve) => {
      const resolvers = this.#waiting.get(messageId) ?? new Set();
      const end = (outcome: CardOutcome) => {
        resolvers.delete(end);
        if (!resolvers.size && this.#waiting.get(messageId) === resolvers) this.#waiting.delete(messageId);
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        resolve(outcome);
      };
      const abort = () => end({ kind: 'aborted' });
      const timer = setTimeout(() => end({ kind: 'timeout' }), this.#engine.daemonOptions.waitMs).unref();
      signal.addEventListener('abort', abort);
      this.#waiting.set(messageId, resolvers.add(end));
    });
  }

  isAwaited(messageId: string): boolean {
    return this.#waiting.has(messageId);
  }

  /** The message ids of all cards for which a call waits. */
  awaited(): string[] {
    return [...this.#waiting.keys()];
  }

  /** Removes the functions that end the waits for this card, and returns them. The caller must call each. */
  take(messageId: string): Resolver[] {
    const resolvers = [...(this.#waiting.get(messageId) ?? [])];
    this.#waiting.delete(messageId);
    return resolvers;
  }

  /** Delivers the outcome to every call that waits for the card. Returns false if there is none. */
  resolve(messageId: string, outcome: CardOutcome): boolean {
    const resolvers = this.take(messageId);
    for (const resolve of resolvers) resolve(outcome);
    return resolvers.length > 0;
  }
}

/**
 * Waits for the card. The run of an external task must end, so that it releases its share of the cost limit. A run on a
 * person's machine brings its files here meanwhile, so that the task can go on here if the person closes the machine and
 * decides elsewhere. A step on a page of that machine's browser waits for the machine, because no other browser has the
 * login and the cart.
 */
export function humanWait(
  engine: Pick<Engine, 'computer' | 'store' | 'tasks'>,
  run: RunContext,
  messageId: string,
  signal: AbortSignal,
): Promise<CardOutcome> {
  if (run.external) return Promise.resolve({ kind: 'timeout' });
  const decided = engine.tasks.cards.wait(messageId, signal);
  if (!run.machine) return decided;
  const isForPage = isActionOnPage(engine.store.message(messageId)?.card);
  return bringingFilesHere(engine, run, run.machine, { decided, isForPage });
}

async function bringingFilesHere(
  engine: Pick<Engine, 'computer' | 'store'>,
  run: RunContext,
  machine: Pick<NodeConnection, 'deviceId' | 'ifAsleep'>,
  { decided, isForPage }: { decided: Promise<CardOutcome>; isForPage: boolean },
): Promise<CardOutcome> {
  let areHere = false;
  void fetchFiles(engine, run).then((isComplete) => {
    areHere = isComplete;
  });
  const outcome = await decided;
  const returned = () => skipDuringOutage(() => runReturned(engine.store, machine.deviceId, run.runId));
  // The run can have changed its files again only if its machine is awake.
  if (areHere && !isForPage) machine.ifAsleep(returned);
  return outcome;
}

/** Makes a run end after a wait that has run out. Returns the answer for the call that has waited. */
export function suspendRun(run: RunContext): string {
  run.paused = true;
  run.news.told(PAUSE);
  return PAUSE;
}

/**
 * Ends a run that calls a tool although its model has read `PAUSE`. Returns the answer for that call. Calls that the
 * model requested together with the waiting one are only refused: for each call that a stop cuts off, Claude's command
 * line tells the model that the person has rejected it.
 */
export function afterPause(engine: Pick<Engine, 'tasks' | 'store' | 'emit'>, run: RunContext): string {
  const { tasks } = engine;
  if (run.pauseEnforced) return PAUSE;
  if (run.news.unread() !== null) return `${PAUSE} ${NO_CARD_YET}`;
  run.pauseEnforced = true;
  const text = 'Nach „wartet auf dich“ weitergemacht — Lauf beendet, es geht nach deiner Entscheidung weiter';
  addStep(engine, run, 'pause', 'internal', text, 'auto');
  const active = tasks.state.active.get(run.taskId);
  if (active?.runId === run.runId) active.cancel();
  return PAUSE;
}

/**
 * Call after a wait. Returns false if the task was cancelled. Otherwise sets it running, unless another card is open.
 */
export function canContinue(
  engine: Pick<Engine, 'store' | 'tasks' | 'updateAgentStatus'>,
  { taskId, agentId }: RunContext,
): boolean {
  const { store, tasks } = engine;
  const task = store.task(taskId);
  if (!task || task.status === 'cancelled') return false;
  // The verdict must reach the agent even if the status cannot be stored.
  skipDuringOutage(() => {
    if (!tasks.hasOpenCards(taskId)) tasks.setStatus(taskId, 'running', { step: 'arbeitet weiter' });
    engine.updateAgentStatus(agentId);
  });
  return true;
}
