/** What is known of a turn at each of its stages. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { RunAttachment, RunEnd, RunHandle, RuntimeAdapter } from '#runtime/adapter.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { Engine } from '../index.ts';
import type { Bubble, ExternalRun, Recall, RunAgentOptions, RunCounters, StartingTurn } from '../types.ts';

/** A turn that may run. */
export interface ReadyTurn {
  chat: Chat;
  prompt: string;
  options: RunAgentOptions;
  /** As it is stored; `agent` has the harness and the models that run now. */
  stored: Agent;
  agent: Agent;
  forOwner: boolean;
  runtime: RuntimeAdapter;
  external: ExternalRun | null;
  /** Euros that the run may cost. */
  rest: number;
  mark: StartingTurn;
}

/** A turn with its run record, which from here on has to end. */
export interface Turn extends ReadyTurn {
  runId: string;
  /** Null where only the end shows whether there is anything to say, and in calls. */
  bubble: Bubble | null;
  /** The live artifact that the turn is about. */
  live: string | null;
  /** The turn works with files, web and shell. */
  withTools: boolean;
  /** The person's message that the turn answers, and what the person asks for. */
  fromMessage: string | null;
  original: string;
}

/** The harness process that carries a turn: a new one, or the one that the chat keeps. */
export interface Carrier {
  gate: ChatGate | null;
  toolHash: string;
  /** The instructions, where they were made just now for its start. */
  system: string | null;
  /** Those of a kept process go on counting from turn to turn. */
  counters: RunCounters;
  /** When the process was started, if that was for this turn. */
  spawnedMs(): number | null;
  /** The model still knows the conversation. */
  continues(sessionRef: string | null): boolean;
  start(input: TurnInput): RunHandle;
  /** Gives back what the turn has used. Called once, also when nothing was started. */
  done(): void;
  /** Only of a kept process whose first turn this is: ends it, so that a new one can take over. */
  giveUp: (() => Promise<void>) | null;
}

/** What the harness is given. */
export interface TurnInput {
  input: string;
  system: string;
  /** The hash of `system`. */
  hash: string;
  sessionRef: string | null;
  /** The conversation so far, for a harness that has to start anew. One that goes on never asks. */
  before(): string | null;
  attachments: RunAttachment[];
}

/** What came of a turn so far. */
export interface Answer {
  text: string;
  /** It may have had an effect, so that nothing may run a second time. */
  toolCalled: boolean;
  end: RunEnd | null;
  recalled: Recall | null;
  /** What the agent did through the daemon's tools in this turn alone. */
  did: RunCounters;
}

/** Somebody stopped the turn: in the chat, in its round, or by hanging up. */
export function isStopped({ mark, options: { call, group } }: ReadyTurn): boolean {
  return mark.cancelled || call?.cancelled === true || group?.cancelled?.() === true;
}

/** The turn is no longer on its way. */
export function takeOut(
  { starting }: Pick<Engine, 'starting'>,
  { chat, mark }: Pick<ReadyTurn, 'chat' | 'mark'>,
): void {
  if (starting.get(chat.id) === mark) starting.delete(chat.id);
}
