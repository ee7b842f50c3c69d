/**
 * This folder runs one turn of an agent in a chat. The entry point is `runAgent` in `run-agent.ts`; this file holds
 * the records that the steps pass along.
 *
 * 1. Check that the turn may run, and choose its harness (`checks.ts`).
 * 2. Begin: store the run and an empty answer, called the bubble (`run.ts`).
 * 3. Get a process: the chat's warm one (`warm-process.ts`), the call's (`call/call-process.ts`) or a new one
 *    (`new-process.ts`).
 * 4. Build the input (`prepare.ts`) and stream the answer (`stream.ts`).
 * 5. Finish (`outcome.ts`, `turn-end.ts`), or retry on another harness if the quota is exhausted (`retry.ts`).
 *
 * A run that was begun is always closed, even if that has to wait out a storage outage (`ending.ts`). Its costs and its
 * final answer are stored in one transaction. A turn that has produced text or called a tool is never retried.
 *
 * A stop takes effect at once, whatever the harness does: no further text is shown, no tool runs, and waiting cards
 * expire (`equipment.ts`). The run itself ends when the harness has reported its costs. Between its turns, a warm process
 * has no tools.
 *
 * Keep in mind:
 * - A person waits for everything between a message and the start of the harness. Read or build there only what the
 *   start needs, and pass on a function for the rest, as with `TurnTools.tools` (read when the harness lists its
 *   tools), `contextWithoutSession` (only for a lost session) and `RunTimer.note` (stored a moment later).
 * - Each commit writes whole pages, so join writes that belong together.
 * - A turn has one `AbortController`, which `engine.stop` aborts.
 * - Remove a computer only through `afterStoppedTurns`, or the report of the costs is lost.
 * - A Claude process that dies without a report books an estimate. Its successor resumes with an older session total,
 *   so `store.bookCosts` books at least the run's own part (`usdOfRun`).
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { RunAttachment, RunEnd, RunEvent, RunHandle, RuntimeAdapter } from '#runtime/adapter.ts';
import type { PromptReader } from '#services/approval/unread-words.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import type { Engine } from '../index.ts';
import type {
  Bubble,
  ExternalRun,
  Recall,
  RunAgentOptions,
  RunCounters,
  StartingTurn,
  ToldCards,
} from '../types.ts';
import type { Equipment } from './equipment.ts';

/** A turn that has passed the checks. */
export interface ReadyTurn {
  chat: Chat;
  prompt: string;
  options: RunAgentOptions;
  /** The agent as configured. `agent` is the same agent with the harness and models in effect for this attempt. */
  storedAgent: Agent;
  agent: Agent;
  forOwner: boolean;
  runtime: RuntimeAdapter;
  external: ExternalRun | null;
  /** The most that the run may cost. */
  budgetLeftEur: number;
  mark: StartingTurn;
}

/** A turn whose run record exists. The run must be closed on every path. */
export interface Turn extends ReadyTurn {
  runId: string;
  /** Null for wake-ups and during a call, which do not stream into the chat. Set when the person hangs up. */
  bubble: Bubble | null;
  /** The live artifact that the turn is about. */
  liveArtifactId: string | null;
  /** The turn has file, web and shell tools. */
  withTools: boolean;
  /** The id of the message that the turn answers. `original` is the text of the person's request. */
  fromMessage: string | null;
  original: string;
}

/** The harness process that runs a turn: a new process, or the warm process of the chat or of a call. */
export interface TurnProcess
  extends Pick<Equipment, 'withoutComputer' | 'news' | 'bindToTurn' | 'machine'>,
    Partial<Pick<Equipment, 'copyFiles'>> {
  gate: ChatGate | null;
  toolHash(): string;
  /** The system prompt, if it was just built to start this process. Null if `prepare` has to build it. */
  system: string | null;
  /** In a warm process, the counters accumulate across turns. */
  counters: RunCounters;
  /** When the process was started, in epoch milliseconds. Null if it has served an earlier turn. */
  spawnedMs(): number | null;
  /** Whether the process continues the stored session, so that the model knows the conversation. */
  continues(sessionRef: string | null): boolean;
  /** The system prompt of a process that may have started before this turn. Missing if it is the present one. */
  startedWith?: string;
  /** Whether pictures and PDFs can be sent to the model with the input. */
  takesFiles: boolean;
  start(input: TurnInput): RunHandle;
  /** Sees each event of the run before the turn handles it. */
  onEvent?(event: RunEvent): void;
  /** Releases the turn's resources. Call exactly once, even if `start` was never called. */
  release(): void;
  /** Set on a warm process: how a new process takes over a turn that failed before any output. */
  fallback?: {
    /** Whether the failure lies with this process, so that a new one could do better. */
    isUseful(): boolean;
    /** Logs the reason and closes the process. */
    discard(reason: string): Promise<void>;
  };
}

/** The input that the harness gets for a turn. */
export interface TurnInput {
  input: string;
  system: string;
  /** The hash of `system`. */
  hash: string;
  sessionRef: string | null;
  /** Builds the history excerpt for a harness that cannot resume the session. Lazy, as resumed warm turns skip it. */
  readHistory(): string | null;
  attachments: RunAttachment[];
}

/** The result of a turn so far, filled in while it streams. */
export interface Answer {
  text: string;
  /** The part of `text` that was sent to clients: masked, and without a tail that could begin a vault value. */
  shownText: string;
  /** What clients show until the next piece of text: the label of what the agent is doing. */
  activity: string | null;
  /** A tool call may have had side effects, so the turn must not be retried. */
  toolCalled: boolean;
  /** A tool call may have changed files in the place where the harness runs. */
  mayHaveWritten: boolean;
  /** The model has read the prompt. Set only by `noteRead` in `stream.ts`. */
  wasRead: boolean;
  /** The decisions and outcomes of which the prompt tells. */
  toldCards: ToldCards;
  /** The newest unanswered message that only this prompt tells, if the turn is a wake-up (`unanswered.ts`). */
  toldUntil: string | null;
  /** The agent's knowledge of the words of people when the turn begins. */
  reader: PromptReader;
  /** The conversation was summarised in this turn, so the session may have lost its latest instructions. */
  compacted: boolean;
  end: RunEnd | null;
  /** The person's machine that was lost during the turn. */
  lostMachine: NodeConnection | null;
  recalled: Recall | null;
  /** The actions of the agent through the daemon's tools, in this turn only. */
  counters: RunCounters;
}

/** Whether the daemon has woken the agent: in its chat, in a round or in a call. */
export function isWoken({ wakeCall, group, call }: RunAgentOptions): boolean {
  return Boolean(wakeCall || group?.wake || call?.wakeCall);
}

/** Whether the turn was stopped in its chat or by hanging up. */
export function isStopped({ mark, options: { call } }: ReadyTurn): boolean {
  return mark.stop.signal.aborted || call?.cancelled === true;
}

/** Removes the turn from `engine.starting`, unless another turn has replaced it. Safe to call repeatedly. */
export function removeStarting(
  { starting }: Pick<Engine, 'starting'>,
  { chat, mark }: Pick<ReadyTurn, 'chat' | 'mark'>,
): void {
  if (starting.get(chat.id) === mark) starting.delete(chat.id);
}
