/**
 * Routines: work that an agent repeats on a schedule or when another service calls a secret address.
 *
 * 1. An agent proposes a routine on a card (`tools.ts`). It exists once a person has set it up (`decide.ts`).
 * 2. The minute tick (`tick.ts`) serves due times, and `receive` (`webhook.ts`) accepts calls of a webhook.
 * 3. A routine of the kind `message` posts its text at once. One of the kind `agent` wakes its agent: `wake-ups.ts` for
 *    due times, and `engine/waiting/` for calls.
 *
 * Terms: a slot is one due time of a schedule with its record. An event is one accepted call of a webhook. The anchor
 * says up to which slot the schedule has been served.
 *
 * Guarantees:
 * - Each slot gets one outcome, and is neither repeated nor lost when the daemon is killed.
 * - A routine has at most one wake-up at a time. For a due time, `running` contains it from before it is queued until
 *   its end is stored.
 * - A routine rests while its chat's project is archived (`resting.ts`).
 * - People are notified of the first failure of a series, not of each one.
 *
 * Keep in mind:
 * - The key-value entry `routine:<id>` is a routine's anchor.
 * - Each step is one transaction, and `announce.ts` sends the events after the commit.
 * - `engine.routines.running` has the wake-ups of due times that are queued or running. Call `begin` before
 *   `engine.wake`, which may report the end of the wake-up before it returns. An entry stays until the outcome is
 *   stored, because the tick takes a running slot without one for the leftover of a restart.
 * - `routineScene()` in `testing.ts` has the clock, the ticks and the agent's answers.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Routine, RoutineEvent, RoutineRun } from '@norv/shared/records/routine';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { TurnReport } from '#engine/types.ts';
import { change, end, requireRoutine } from './change.ts';
import { promptText } from './prompt-text.ts';
import { tick } from './tick.ts';
import { routineTools, type ToolPlace } from './tools.ts';
import type { RoutinesEngine, RunOutcome, WakeUp } from './types.ts';
import { runEnd, runRead, runStarted, wakeCallText } from './wake-ups.ts';
import { publicRun, routineWithInfo } from './with-info.ts';

const MINUTE = 60_000;
const SHOWN_RUNS = 20;
const SHOWN_EVENTS = 20;

export class Routines {
  readonly engine: RoutinesEngine;
  /** The wake-ups that are queued or running, by routine id. */
  readonly running = new Map<string, WakeUp>();
  /** Ids of routines whose night setting has changed. Their next tick records no missed times. */
  readonly rebased = new Set<string>();
  /** Ids of the routines that rested at the last tick, because their project is archived. */
  readonly resting = new Set<string>();

  constructor(engine: RoutinesEngine) {
    this.engine = engine;
  }

  // Reading

  /** The routines that have not ended, of one agent or of all, oldest first. */
  list(agentId?: string): Routine[] {
    return this.engine.store
      .routines({ agentId })
      .filter(({ status }) => status !== 'ended')
      .map((routine) => routineWithInfo(this.engine, routine));
  }

  /** The newest slots with their outcomes. */
  runs(routineId: string): RoutineRun[] {
    requireRoutine(this.engine, routineId);
    return this.engine.store.routineRuns(routineId, { limit: SHOWN_RUNS }).map(publicRun);
  }

  /** The newest calls of the webhook. */
  events(routineId: string): RoutineEvent[] {
    requireRoutine(this.engine, routineId);
    return this.engine.store.routineEvents(routineId, SHOWN_EVENTS);
  }

  /** The block `<routines>` for an agent's prompt. Empty if it has no routine that the principal may see. */
  promptText(agentId: string, principal: string): string {
    return promptText(this.engine, agentId, principal);
  }

  // Proposing, deciding and changing

  /** The tools `propose_routine` and `end_routine`. */
  tools(agent: Agent, place: ToolPlace): McpToolDef[] {
    return routineTools(this.engine, agent, place);
  }

  /** Applies a person's changes. Ignores fields that cannot be changed. `by` is named to the people of a round. */
  change(routineId: string, patch: Readonly<Record<string, unknown>>, by: string | null = null): Routine {
    const now = this.engine.now();
    return routineWithInfo(this.engine, change(this, routineId, patch, by, now), now);
  }

  /** Ends a routine for good. `actor` is "human" or an agent's id, and `silent` posts no line in the chat. */
  end(routineId: string, actor: string, reason: string | null = null, silent = false): Routine {
    return end(this.engine, routineId, actor, { reason, silent });
  }

  // By the clock

  /** Serves everything that is due. `tickMs` is the time between two ticks. */
  tick(now: Date, tickMs = MINUTE): void {
    tick(this, now, tickMs);
  }

  // Wake-ups

  /** Registers the wake-up of a slot. Returns what `engine.wake` has to report. */
  begin(routineId: string): TurnReport {
    this.running.set(routineId, {
      runId: null,
      modelSince: null,
      reported: false,
    });
    const { store } = this.engine;
    return {
      onStart: (runId) => this.runStarted(routineId, runId),
      onRead: () => this.runRead(routineId),
      onEnd: (outcome) => store.afterCommit(() => this.runEnd(routineId, outcome)),
    };
  }

  /**
   * The text that the woken agent reads, or null if there is nothing left to do. `calls` has the ids of a webhook's
   * calls.
   */
  wakeCallText(routineId: string, calls?: readonly string[]): string | null {
    return wakeCallText(this.engine, routineId, calls);
  }

  /** Records that the harness has started. Called again if the turn is repeated on another one. */
  runStarted(routineId: string, runId: string): void {
    runStarted(this, routineId, runId);
  }

  /** Call when the model of a woken agent has read the wake-up. */
  runRead(routineId: string): void {
    runRead(this, routineId);
  }

  /** Records the end of a wake-up. Call exactly once for each, whatever its outcome. Never throws. */
  runEnd(routineId: string, outcome: RunOutcome): void {
    runEnd(this, routineId, outcome);
  }
}
