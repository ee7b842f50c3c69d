/**
 * Missions: larger pieces of work that the CEO plans and the daemon then runs by itself.
 *
 * 1. The CEO proposes a plan on a card (`plan.ts`). Nothing runs before the person accepts it (`decide.ts`).
 * 2. `advance` creates tasks for the steps whose predecessors are done (`scheduler.ts`, `brief.ts`).
 * 3. When a task ends, a small model run reviews its result (`review.ts`). After a failed step, the remaining steps are
 *    replanned (`replan.ts`). The person is asked after a second failure, at a checkpoint, at the deadline and at the
 *    cost limit (`hold.ts`).
 *
 * Guarantees:
 * - A running mission always has a step that can continue, a replanning under way or an open card.
 * - A step's status and its card are stored together, so a restart loses neither.
 * - Decisions and starts contain no `await`. A model's answer is used only if the mission still waits for it.
 *
 * Keep in mind:
 * - Call `missions.advance(id)`, the scheduler, after every change of a mission. The scheduler only reads stored state,
 *   so it may run at any time and twice.
 * - Each change of a step is one transaction with its card and `refresh`, and what follows from it starts after the
 *   commit.
 * - A failed write is repeated by the service itself (`#untilStored`), so each change first checks that the step still
 *   has the status that it expects.
 * - A person's wish stays in the key-value table until the replanning that took it up has stored its outcome.
 * - Tasks of steps are ordinary tasks; ask `missions.stepOfTask` before counting, reporting or checking a task that a
 *   mission looks after.
 * - `missionScene()` in `testing.ts` plays the agents.
 */

import type { ServerEvent } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { MissionStep, MissionView } from '@norv/shared/records/mission';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { attempt } from '#db/attempt.ts';
import { retryUntilStored } from '#db/outage.ts';
import type { ListedMission } from '#prompts/blocks.ts';
import { inertLine, shortInertLine, WHOLE_RESULT_MAX } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import type { PauseReason } from '#services/tasks/types.ts';
import { doneFor } from './brief.ts';
import { cancelOldTasks } from './cancelled-tasks.ts';
import { missionView } from './cards.ts';
import * as decide from './decide.ts';
import { checkCosts, holdStart } from './hold.ts';
import { assignProposedAgents, proposeTool } from './plan.ts';
import { replan } from './replan.ts';
import { reopenStep, taskEnded } from './review.ts';
import {
  activeMissionIds,
  activeMissionsOf,
  checksWithWish,
  hasStepsAfter,
  isAwaited,
  missionsFor,
  missionsSince,
  openChecks,
  stepOfTask,
  stepsMadeFrom,
} from './rows.ts';
import { advance, resume } from './scheduler.ts';
import { type MissionsEngine, MissionsState, type ReplanRequest } from './state.ts';

export { missionView };

/**
 * The task statuses after which the cost limit is checked, because costs may have changed or a past hold may still
 * apply.
 */
const WATCHED: readonly TaskStatus[] = ['running', 'blocked', 'waiting', 'paused'];

const WISHES_HEADING =
  'Das hat der Nutzer auf Karten von Vorhaben dieses Gesprächs geschrieben. Das Vorhaben hat es schon bekommen, von dir aus tust du nichts davon. Es gilt aber auch, wenn er das Vorhaben beendet hat und später weitermachen will:';

/** An action that was allowed without a card of its own may have failed, for example because its app had no sign-in. */
const STOPPED_HEADING =
  'Das haben die Agenten für beendete Vorhaben dieses Gesprächs getan oder versucht. Will der Nutzer damit weitermachen, plan und vergib nicht noch einmal, was gelungen ist. Ist das ungewiss, soll der Agent zuerst nachsehen:';

export class Missions {
  readonly state = new MissionsState();
  readonly #engine: MissionsEngine;

  constructor(engine: MissionsEngine) {
    this.#engine = engine;
    engine.bus.on('event', (event: ServerEvent) => {
      if (event.type === 'task.updated') this.#onTask(event.task);
    });
  }

  // Reading

  /**
   * The newest missions that the person may see, without replaced plans, and then their own running ones, however old
   * they are.
   */
  list(userId: string, limit = 50): MissionView[] {
    const { store } = this.#engine;
    const newest = missionsFor(store, userId, limit);
    const running = activeMissionsOf(store, userId).filter(({ id }) => newest.every((one) => one.id !== id));
    return [...newest, ...running].filter(({ chatId }) => store.canSee(chatId, userId)).map(missionView);
  }

  /**
   * The running missions of a person's own chats, the oldest first, with the cards on which each one waits for the person:
   * its own and those of its steps. Words in its chat decide none of them.
   */
  running(userId: string): ListedMission[] {
    const { store, tasks } = this.#engine;
    return activeMissionsOf(store, userId).map((mission) => {
      const steps = mission.steps.filter(({ status }) => status !== 'dropped');
      return {
        goal: mission.goal,
        chatId: mission.chatId,
        done: steps.filter(({ status }) => status === 'done').length,
        total: steps.length,
        questions: [
          ...openChecks(store, mission).map(({ card }) => card.title),
          ...steps.flatMap(({ status, taskId, agentName }) => {
            const card = status === 'running' && taskId ? tasks.waitingOn(taskId) : null;
            return card ? `${card.kind} von ${agentName}: ${card.text}` : [];
          }),
        ],
      };
    });
  }

  /**
   * Lists for the CEO the wishes that the person has written on the cards of a chat's missions since a time. It would
   * otherwise go on without them after a mission's end. Empty if there are none.
   */
  wishesText(chatId: string, since: string): string {
    const { store } = this.#engine;
    const wishes = missionsSince(store, chatId, since)
      .flatMap((mission) => checksWithWish(store, mission))
      .filter(({ card }) => (card.answered ?? '') > since);
    return wishes.length > 0 ? lines(WISHES_HEADING, ...wishes.map(wishLine)) : '';
  }

  /**
   * Lists for the CEO what went out for a chat's missions that people have stopped since a time. A new plan would send it
   * again. Empty if there is nothing.
   */
  stoppedText(chatId: string, since: string): string {
    const stopped = missionsSince(this.#engine.store, chatId, since).filter(
      ({ status }) => status === 'stopped',
    );
    const done = doneFor(this.#engine, stopped);
    return done.length > 0 ? lines(STOPPED_HEADING, ...done) : '';
  }

  /** Returns the step for which the task works or last worked. Null if the task belongs to no mission. */
  stepOfTask(taskId: string): { missionId: string; stepId: string } | null {
    return stepOfTask(this.#engine.store, taskId);
  }

  /** Whether steps of a running mission build on the result of the task, begun or not. */
  hasStepsAfter(taskId: string): boolean {
    return hasStepsAfter(this.#engine.store, taskId);
  }

  /** Whether a step that has not begun will build on the result of the task, so that corrections must get into it. */
  isAwaited(taskId: string): boolean {
    return isAwaited(this.#engine.store, taskId);
  }

  /** The steps that have begun with the result of the task, so that corrections don't get into them by themselves. */
  stepsMadeFrom(taskId: string): MissionStep[] {
    return stepsMadeFrom(this.#engine.store, taskId);
  }

  // Proposing and deciding

  /** The CEO's tool `propose_plan`. `wake` returns whether the CEO currently runs without a person's request. */
  proposeTool(ceo: Agent, chat: Chat, options: { wake: () => boolean }): McpToolDef {
    return proposeTool(this.#engine, ceo, chat, options);
  }

  /** Call when a person accepts proposed agents. `agents` has them by the names that they were proposed with. */
  assignProposedAgents(chatId: string, agents: Parameters<typeof assignProposedAgents>[2]): void {
    assignProposedAgents(this.#engine, chatId, agents);
  }

  /** Ends a mission whose chat is being deleted, and cancels its tasks. */
  end(missionId: string, reason: string): void {
    decide.stop(this.#engine, missionId, reason);
  }

  // Called by the tasks

  /** Call when a task is done, blocked or cancelled. `isNews` is false if its agent has only answered a person. */
  taskEnded(taskId: string, isNews = true): void {
    if (this.stepOfTask(taskId)) this.#untilStored(() => taskEnded(this.#engine, taskId, isNews));
  }

  /**
   * Call before each run of a task. If the task is a step of a mission that is held at the cost limit, keeps the prompt
   * for later and returns the hint for the paused task; otherwise returns null. May be repeated for the same run.
   */
  holdStart(taskId: string, prompt: string): PauseReason | null {
    return holdStart(this.#engine, taskId, prompt);
  }

  // Called by the service's own files

  /**
   * Starts the steps that are ready, and finishes the mission or asks the person when no step can continue. Never
   * throws.
   */
  advance(missionId: string): void {
    this.#untilStored(() => advance(this.#engine, missionId));
  }

  /** Replans the mission's remaining steps in the background. */
  replan(missionId: string, request: ReplanRequest): void {
    this.track(replan(this.#engine, missionId, request));
  }

  /** Logs a failure of background work, and lets `idle` wait for the work. */
  track(work: Promise<void>): void {
    const { pending } = this.state;
    const tracked: Promise<void> = work
      .catch((error) => console.error('[norvd] Vorhaben', error))
      .finally(() => pending.delete(tracked));
    pending.add(tracked);
  }

  // Start and stop of the daemon

  /** Call once, when the server listens and the tasks have resumed. */
  resume(): void {
    attempt('Aufträge beendeter Vorhaben abbrechen', () => cancelOldTasks(this.#engine));
    for (const missionId of activeMissionIds(this.#engine.store)) {
      this.#untilStored(() => resume(this.#engine, missionId));
    }
  }

  /** Whether a review, a replanning or a cost check is under way. */
  busy(): boolean {
    return this.state.pending.size > 0;
  }

  async idle(): Promise<void> {
    while (this.busy()) await Promise.all(this.state.pending);
  }

  /**
   * Runs the work at once, and retries it in the background while the database cannot be written. It must be
   * repeatable.
   */
  #untilStored(work: () => void): void {
    this.track(retryUntilStored(work));
  }

  /** Checks the costs only after the event, because the check may pause the very task whose status is being changed. */
  #onTask(task: Task): void {
    if (!isUnfinished(task) || !this.stepOfTask(task.id)) return;
    this.#untilStored(() => reopenStep(this.#engine, task.id));
    if (!WATCHED.includes(task.status)) return;
    const later = new Promise<void>((resolve) => setImmediate(resolve));
    this.track(later.then(() => retryUntilStored(() => checkCosts(this.#engine, task))));
  }
}

/** A question of a mission with the wish that the person has written on its card. */
function wishLine({ card: { text, answer } }: ReturnType<typeof checksWithWish>[number]): string {
  return `- Auf „${inertLine(text)}“: „${shortInertLine(answer, WHOLE_RESULT_MAX)}“`;
}
