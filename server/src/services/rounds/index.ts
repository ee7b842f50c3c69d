/**
 * Rounds: chats of several people and agents, and direct messages of two people.
 *
 * A person's message, a topic, a wake-up, a finished task or a new goal starts a pass (`pass/`). Only one agent speaks
 * at a time: the one that was mentioned, or else the one that the moderator picks. After each post, the same rules
 * choose the next speaker, until the round rests, waits for a person, or pauses at a limit. Each post is a job in the
 * chat's queue. Its prompt contains the messages that are new to the agent (`post/`), and it has additional tools
 * (`tools.ts`). In a work round, the lead continues without people (`work.ts`). A long round is summarised whenever
 * it rests (`running-summary.ts`).
 *
 * Guarantees: a stop, a pause or a new message takes effect immediately, and a post that ends later only adds the
 * colleagues whom it asks to the pass of a newer message. A pass is never left in the status "running" without a queued
 * step. Each wake-up is answered exactly once.
 *
 * Keep in mind:
 * - The plan of a running pass is in memory, in its `Live` record. A new message, a stop, a pause and a continuation
 *   replace that record at once, so call `isCurrent` after every `await` and change nothing if it is false.
 * - Keep the steps from that check to `engine.runAgent` free of `await`, or a stop finds nothing to cancel.
 * - Plan turns through `planFirst` (`pass/turns.ts`), which gives each agent one turn for all its reasons and remembers
 *   the messages that its prompt must hold in full.
 * - Whatever ends a pass goes through `rest` (`pass/rest.ts`).
 * - When nobody is planned in a work round, `driveRound` (`work.ts`) lets it wait for its open tasks or starts the
 *   lead. A task that ends reaches the round through `groups.taskEnded`, and without that call the round would wait for
 *   ever.
 * - A task in a round uses the rights of the person who requested it only while they take part, and afterwards those of
 *   the round's creator (`store.taskOwner`).
 * - When the first person joins, `tasks.roundShared` begins the running tasks anew, without the creator's own apps and
 *   sessions. People leave only through `engine/agents/leave-round.ts`: when one person remains, it ends the work that
 *   would otherwise go on with this person's own apps.
 * - `roundScene()` in `testing.ts` lets a test play the agents, with their tools, and the moderator.
 */

import { normalizeMentions } from '@norv/shared/messages/mentions';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { GroupInfo } from '@norv/shared/records/round';
import type { Task } from '@norv/shared/records/task';
import { liveInfo } from './announce.ts';
import * as members from './members.ts';
import { resumeWaitingForModel } from './model-waits.ts';
import * as controls from './pass/controls.ts';
import { settleInterrupted } from './pass/rest.ts';
import * as starts from './pass/starts.ts';
import { type Live, Passes } from './pass/state.ts';
import { step } from './pass/step.ts';
import { humanNames, humans, roundAgents } from './people.ts';
import * as setup from './setup.ts';
import type { GroupPostResult, NewRound, RoundsEngine, RoundWakeOptions } from './types.ts';
import * as work from './work.ts';

export type { GroupPostResult, GroupRun, NewRound } from './types.ts';

export class Groups {
  readonly passes = new Passes();
  readonly #engine: RoundsEngine;

  constructor(engine: RoundsEngine) {
    this.#engine = engine;
  }

  /**
   * Ends the passes that were running when the daemon last stopped, except for the agents that still have to answer a
   * person. Call at start-up, before rounds get new work.
   */
  init(): void {
    for (const [chatId, plan] of settleInterrupted(this.#engine)) {
      controls.revive(this.#engine, chatId, plan.cycleId, plan, false);
    }
    work.settleWaiting(this.#engine);
  }

  // Rounds and direct messages

  /** Creates a round from unvalidated values. `actor` is the agent that asked for it, if one did. */
  create(values: NewRound, userId: string, actor?: string): Chat {
    return setup.createRound(this.#engine, values, userId, actor);
  }

  /** The state of a round with its current and next speakers; null for other chats. */
  info(chatId: string): GroupInfo | null {
    const chat = this.#engine.store.chat(chatId);
    return chat && liveInfo(this.#engine, chat);
  }

  /** Whether this is a work round, which continues towards its goal without people. This needs a lead. */
  workMode(chatId: string): boolean {
    const { store } = this.#engine;
    return (
      store.groupWork(chatId).mode === 'work' &&
      store.groupMembers(chatId).some(({ role }) => role === 'lead')
    );
  }

  // Members

  /** Removes a deleted agent from all rounds. */
  agentArchived(agentId: string): void {
    members.agentArchived(this.#engine, agentId);
  }

  /** The names of a round's people for a sentence: "Olga, Mia und Tom". */
  humanNames(chatId: string): string {
    return humanNames(this.#engine, chatId);
  }

  /** Turns typed names of participants into mentions. */
  normalize(chatId: string, text: string): string {
    const agents = roundAgents(this.#engine, chatId).map(({ agentId, name }) => ({ id: agentId, name }));
    return normalizeMentions(text, [...agents, ...humans(this.#engine, chatId)]);
  }

  /** The thread of a reply to this message; null for the main history. A reply to a reply stays in its thread. */
  threadFor(chatId: string, parentId: unknown): string | null {
    return members.threadFor(this.#engine, chatId, parentId);
  }

  // Passes

  /** Starts a new round with this text as its topic. The author may be an agent that is not a member. */
  kickoff(chat: Chat, text: string, agentId: string, { external = false } = {}): Message {
    return starts.kickoff(this.#engine, chat, text, agentId, external);
  }

  /** Call when a round has become a work round. */
  startWork(chatId: string): void {
    starts.startWork(this.#engine, chatId);
  }

  /** Starts a new pass for a person's message, which takes precedence over everything that is planned. */
  humanMessage(chat: Chat, message: Message): void {
    starts.humanMessage(this.#engine, chat, message);
  }

  /** Continues the work rounds that could not reach the model. Call it each minute. */
  resumeWaitingForModel(): void {
    resumeWaitingForModel(this.#engine);
  }

  /** Continues the rounds that the cost limit has paused, once there is money again. Call it each minute. */
  resumeAfterCostLimit(): void {
    controls.resumeAfterCostLimit(this.#engine);
  }

  taskEnded(task: Task): void {
    starts.taskEnded(this.#engine, task);
  }

  /**
   * Queues a turn for an agent in a round. Calls `onDone` exactly once: with the result of the agent's post, or
   * without one if the turn was dropped. Returns "busy" if the round is paused or waits for a person, and "gone" if
   * the agent is not a member.
   */
  wake(
    chatId: string,
    agentId: string,
    reason: string,
    onDone: (result?: GroupPostResult) => void,
    options: RoundWakeOptions = {},
  ): 'gone' | 'busy' | 'queued' {
    return starts.wake(this.#engine, chatId, agentId, reason, onDone, options);
  }

  /**
   * Runs the next step of a pass. Call only from a job in the chat's queue. Does nothing if the pass has been replaced
   * since the job was queued. If the step fails, the pass rests.
   */
  step(chatId: string, live: Live): Promise<void> {
    return step(this.#engine, chatId, live);
  }

  /** Cancels the running post and drops all planned turns. Returns false if there was nothing to stop. */
  stop(chatId: string): boolean {
    return controls.stopRound(this.#engine, chatId);
  }

  /** Cancels the running post and clears the state of a deleted round. The caller ends its commitments and routines. */
  forget(chatId: string): void {
    controls.forget(this.#engine, chatId);
  }
}
