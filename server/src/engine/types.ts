import type * as api from '@norv/shared/api/agents';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { RecalledMemory } from '@norv/shared/records/memory';
import type { Attachment, Message } from '@norv/shared/records/message';
import type { Commitment } from '@norv/shared/records/routine';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Unchecked } from '#base/unchecked.ts';
import type { RunMarks } from '#db/store/runs.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import type { Said } from '#db/store/words.ts';
import type { Execution, RunEnd, RunEvent, RunFault, WarmSession } from '#runtime/adapter.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import type { CallUtterance, TaskFlags } from '#services/tasks/types.ts';
import type { Engine } from './index.ts';
import type { Equipment } from './turn/equipment.ts';
import type { Turn, TurnProcess } from './turn/turn.ts';

/** Options of `Engine.sendMessage`. */
export interface SendOptions {
  /** The live artifact that the message is about. */
  artifactId?: string;
  /** In a round: the id of the message that this one replies to. Unvalidated client input. */
  threadId?: unknown;
  /** The id that the sender gave to the message, so that it can repeat the request. Unvalidated client input. */
  messageId?: unknown;
  /** The sender. Defaults to the chat's owner. */
  userId?: string;
  /** The daemon wrote the text in the person's name. It closes no cards and never counts as the person's own words. */
  byNorvd?: boolean;
  /** The message closes only cards that were created since then. By default, it closes all for which a turn waits. */
  cardsSince?: Timestamp;
  /** The messages of the cards that stay open, because their decisions are on their way. Unvalidated client input. */
  deciding?: unknown;
  /** How long the message has waited for a connection, in milliseconds. */
  ageMs?: number;
  /** Called in the transaction that stores the message, because a further commit would delay the answer. */
  alsoStore?: (message: Message) => void;
}

/** A turn whose harness is running. */
export interface ActiveTurn {
  runId: string;
  /** Absent for turns of a call and of the reception. */
  agentId?: string;
  cancel(): void;
}

/** A turn's stop switch, registered from dequeuing until the turn ends. Check it before starting a harness. */
export interface StartingTurn {
  agentId: string | null;
  /** The person's message that the turn answers. */
  messageId?: string | undefined;
  /** The person's words in a call that the turn answers. They become part of a message only when the call ends. */
  spokenWords?: string | undefined;
  /** When the turn left the chat's queue, in epoch milliseconds. */
  begun: number;
  /** Aborting it stops the turn at whichever step it has reached. */
  stop: AbortController;
}

/** The news of cards that a prompt contains: the keys of stored notes, and entries of the queue. */
export interface ToldCards {
  keys: readonly string[];
  entries: readonly WaitingTurn[];
}

/** The decisions that a turn's prompt contains. */
interface DecidedCards extends ToldCards {
  /** The newest message of a person that belongs to this turn. Later ones follow in turns of their own. */
  lastMessageId: string | null;
}

/** Callbacks with which a turn reports its course to the code that has started it. */
export interface TurnReport {
  /** Called in the transaction that stores the run. Wake-ups have no message into which the answer is streamed. */
  onAnswerOpened?(messageId: string | null): void;
  /** Called when the harness has started, which does not mean that the model can be reached. */
  onStart?(runId: string): void;
  /** Called once, when the agent has begun, from which on it may have acted. Part of the commit before the first word. */
  onRead?(): void;
  /**
   * Called once, in the transaction that stores the end of the turn or tells people why there is none. May be repeated
   * after a rollback, so keep what is not in the store for `store.afterCommit`.
   */
  onEnd?(outcome: RunOutcome): void;
}

/** Options of `Engine.wake`. */
export interface WakeOptions extends TurnReport {
  /** The reservation key of a wake-up that has waited for its share of the cost limit. */
  externalHold?: string;
  /** Returns the cause as it is when the turn begins. Null if there is nothing left to do. */
  take?(): WakeReason | null;
}

/** Options of `Engine.runAgent`. */
export interface RunAgentOptions extends TurnReport {
  /** The person's message that the turn answers. */
  messageId?: string;
  /** The query for the memory search, if the prompt has more than the person's words. */
  searchText?: string;
  /** The agents that have already handed off this request. */
  chain?: string[];
  /** Set if a wake-up started the turn instead of a message. */
  wakeCall?: WakeReason;
  /** The words of people that the prompt of a wake-up quotes. */
  quoted?: readonly Said[];
  attachments?: Attachment[];
  call?: CallTurn;
  /** The live artifact that the turn is about. */
  artifactId?: string;
  /** When the turn was queued, in epoch milliseconds. The time of the message if it answers one. */
  queuedAt?: number;
  /** Set on a turn that tells the agent what a person has decided on cards. */
  cards?: DecidedCards;
  group?: GroupRun;
  /** Set on a retry after an exhausted quota or a restart of the daemon. `responseId` is the bubble to reuse. */
  retry?: { count: number; responseId: string | null };
  external?: ExternalRun;
  /** The key of a budget reservation that the caller has already made for this run. */
  externalHold?: string;
  /** Lets the caller stop this one turn, also while its computer is still starting. */
  stop?: AbortController;
  /** Provides a process that the caller keeps, such as that of a call. If it yields null, the turn starts a new one. */
  ownProcess?(turn: Turn): Promise<TurnProcess | null>;
}

/** Records what a run did through its tools. In a warm process the values accumulate across turns. */
export interface RunCounters {
  /** The number of commitments created. */
  commitments: number;
  /** The ids of the tasks created. */
  tasks: string[];
  /** In a round: set if the agent passed, to its reason, which may be empty. */
  passed?: string | null;
}

/** Marks an externally triggered run and counts the tasks it has created. */
export interface ExternalRun {
  tasks: number;
  /** How many clicks or other orders the run answers. Each may cause a task. One if absent. */
  orders?: number | undefined;
}

/** The prompt of a wake-up. */
export interface WakeText {
  text: string;
  /** The words of people that it quotes. */
  quoted: readonly Said[];
}

/** Why an agent runs without a message. */
export type WakeReason =
  /** With `isTaskStuck`, the agent only tells why there is no result yet, and the commitment stays open. */
  | { kind: 'commitment'; commitmentId: string; isTaskStuck?: boolean }
  | { kind: 'heartbeat' }
  /** A person granted the app that was asked for on this card. */
  | { kind: 'app'; messageId: string }
  /** `calls` has the ids of the webhook calls that the agent reads. */
  | { kind: 'routine'; routineId: string; calls?: readonly string[] }
  /**
   * `trigger` describes what happened on the artifact: `orders` clicks or other causes that waited together. `chain` has
   * the agents that asked for help with it.
   */
  | { kind: 'artifact'; artifactId: string; trigger: string; orders?: number; chain?: string[] };

/** Where one run executes. */
export interface RunLocation {
  /** Absent if the run executes on the daemon's machine. */
  execution?: Execution;
  /** The daemon's URL as seen from the run. */
  norvUrl: string;
  /** Releases the computer. Further calls do nothing. */
  free(): void;
  /** The run has a browser in the agent's computer. */
  browser: boolean;
  /** Why the run has no computer although it asked for one. */
  withoutComputer: string | null;
  /** A sentence for the person about the place, such as why the run does not use their own machine. */
  note?: string;
  computerKey: string;
  /**
   * The connection to the person's machine on which the run works, or on which its computer was to start. Once it is
   * closed, the run has lost that machine.
   */
  machine?: NodeConnection | null;
  /** Why the computer was refused. If set, the run must fail and not fall back to another location. */
  refused?: string;
}

/** A run's requirements for its location. */
export interface LocationWish {
  /** The computer key. */
  key: string;
  browser?: boolean;
  /** Do not wait for the browser at the start; the first browser action waits for it instead. */
  lazyBrowser?: boolean;
  /** Whether the run must not use a person's Mac. */
  serverOnly?: boolean;
  /** The machine that has the run's newest files, as `services/node/last-machines.ts` remembers it. */
  machine?: string | null;
  /** Called just before the computer is started or taken. */
  onStart?(): void;
  /** Called before a computer is acquired. Resolving to false skips the computer. */
  beforeEnsure?(): Promise<boolean>;
}

export interface ClaudeLocation {
  location: 'container' | 'host';
  /** Why Claude does not run in the container, in German. */
  reason: string | null;
  /** Set if only the login for the container is missing. */
  loginMissing?: true;
}

/** The folders that the person's connected Macs read for an agent. */
export interface MacFilesNodes {
  nodes: readonly [NodeConnection, ...NodeConnection[]];
  folders: { id: string; label: string }[];
  /** The labels of the disabled folders. */
  off: string[];
}

/** Records the timings of a run. They are stored together, a moment later. */
export interface RunTimer {
  /** Call with each event of the run before it is handled. */
  event(event: RunEvent): void;
  /** Adds marks. A mark that takes time to compute can be a function, which is called when the marks are stored. */
  note(...marks: (RunMarks | (() => RunMarks))[]): void;
  /** Stores at once what is still waiting. */
  store(): void;
}

/** The chat message into which an agent's answer is streamed. */
export interface Bubble {
  messageId: string;
  chatId: string;
}

/** A warm process: the harness process that a chat keeps alive between turns. */
export interface ChatWarm extends WarmEquipment {
  agentId: string;
  session: WarmSession;
  /** Fingerprint of the start options without the tools. A turn with a different key needs a new process. */
  key: string;
  /** Fingerprint of the tools. A turn with different tools needs a new process, too. */
  toolHash(): string;
  /** The system prompt that the process was started with. */
  system: string;
  /** Null in a chat without tools. */
  gate: ChatGate | null;
  /** The current turn. The process's tools read this on every call. */
  ctx: { fromMessage: string | null; original: string; runId: string | null };
  run: RunCounters;
  spawnedMs: number;
  turns: number;
  /** True while a turn is being prepared or running; protects the process from being closed as idle. */
  busy: boolean;
  lastUsed: number;
  timer: NodeJS.Timeout | null;
}

/** The part of its equipment that a warm process needs after its start, with the origin of its spending cap. */
interface WarmEquipment extends Pick<Equipment, 'withoutComputer' | 'news' | 'bindToTurn' | 'release'> {
  /** The euros that were left this month when the process was started. */
  startedWithEur: number;
}

/** A newly started warm process and the context it was given. */
export interface SpawnedWarm extends WarmEquipment {
  session: WarmSession;
  system: string;
  /** Reads the chat's history, which only a new session needs. */
  before(): string;
}

/** The agent's side of a call. */
export interface CallEngine {
  /** Resolves to true if one process serves the whole call, and to false if each turn starts its own. */
  ready: Promise<boolean>;
  /** Whether the call has acquired the chat yet. */
  inUse(): boolean;
  turn(prompt: () => string, turn: CallTurn): { cancel(): void };
  /**
   * Ends the call and lets the chat's queued jobs continue. With `lastTurnGoesOn`, they wait until the last turn has
   * ended; otherwise it is cancelled.
   */
  end(options?: { lastTurnGoesOn?: boolean }): void;
}

/** How a call has ended. */
export type CallEnd =
  /** The daemon ends it, for example because the agent was deleted. All work of the call stops. */
  | 'stopped'
  | 'hung-up'
  /** The person closed a quick call with Esc. It may have been opened by mistake, so only typed words count. */
  | 'taken-back'
  /** The line broke, another device has taken the call over, or the daemon shuts down. */
  | 'lost';

/** A voice call that is open. */
export interface RunningCall {
  readonly chat: Pick<Chat, 'id'>;
  /** The person's words to the agent so far, with an unfinished sentence. */
  said(): Said[];
  /** Whether the person is saying something that is not recognised yet. */
  isListening(): boolean;
  hangUp(end?: CallEnd): void;
}

/** One utterance of a call. */
export interface CallTurn {
  /** The person's words, used as the query of the memory search. */
  searchText: string;
  onDelta(piece: string): void;
  onTool(name: string): void;
  /** Called once, when the model has read the prompt. */
  onRead?: (() => void) | undefined;
  /** Called with the reason if the turn is refused. */
  onObstacle(message: string): void;
  /** Called when the turn is over. `end` is null if it never ran. */
  onEnd(result: { text: string; end: RunEnd | null }): void;
  /**
   * Set by the engine while the turn runs. Streams the rest of the answer into the chat, after which `onEnd` is not
   * called any more.
   */
  continueInChat?: (() => void) | undefined;
  /** The engine sets `runId` and `recalled`. */
  runId?: string;
  recalled?: RecalledMemory[];
  /** `startedAt` and `utteranceId` are filled in when the turn is queued, unless the caller set them. */
  startedAt?: Timestamp;
  utteranceId?: string;
  quickCall?: boolean;
  typed?: boolean;
  /** The daemon started this turn, not the person. */
  wakeCall?: boolean;
  cancelled?: boolean;
}

/** Announces a due commitment in a running call. `done` is called exactly once. */
export type CallWake = (
  text: string,
  done: (result: CallWakeResult) => void,
  /** Called when the agent has begun, from which on it may have acted. */
  onRead?: () => void,
) => void;

export type CallWakeResult =
  | { kind: 'said' }
  | { kind: 'silent' }
  /** The call ended or was interrupted before the announcement. */
  | { kind: 'returned' }
  | { kind: 'error'; message?: string };

/**
 * The context for building a turn's tools. Tools can outlive a turn, so per-turn values are functions that are
 * evaluated on every tool call.
 */
export interface TurnToolsContext {
  /** The person's request word for word. */
  original(): string;
  fromMessage(): string | null;
  chain: string[];
  wakeCall: WakeReason | null;
  run: RunCounters;
  group: GroupRun | null;
  call?: boolean;
  /** In a call: whether the daemon started the current turn. Throws if the tool call belongs to no turn. */
  wakeNow?(): boolean;
  runKey?(): string | null;
  external?: ExternalRun | null;
  callUtterance?(): CallUtterance | null;
  /** The turn has file, web and shell tools. */
  withTools?: boolean;
}

/** The context passed to the handlers of the engine's own chat tools. */
export interface ToolTurn {
  agent: Agent;
  chat: Chat;
  context: TurnToolsContext;
  /** The agent is the CEO in one of its own conversations. */
  ceoRun: boolean;
  /** All turns that use these tools count as wake-ups. */
  wake: boolean;
  /** A person's scheduled routine started the turn, so it counts as requested. */
  userRoutine: boolean;
  /** An outsider may have triggered the run. */
  external: boolean;
  /** Whether no person requested the current turn. In a call, throws if the tool call belongs to no turn. */
  unasked(): boolean;
}

/** Handles a tool call and returns a German text for the agent. Refusals are returned, not thrown. */
export type ToolHandler = (
  engine: Engine,
  turn: ToolTurn,
  args: Record<string, unknown>,
) => string | Promise<string>;

export interface TurnTools {
  /** Built at the first access, because a harness lists its tools only while the person already waits for the answer. */
  readonly tools: McpToolDef[];
  /** The names of the tools that the harness may call without approval. */
  allowed: string[];
  gate: ChatGate | null;
  /** App tools, which are served by a separate endpoint. */
  apps: McpToolDef[];
}

/** The harness's built-in tools in a chat run. */
export interface BuiltinTools {
  builtin: string[];
  builtinAllowed?: string[];
  approvalTool?: string;
  toolTimeoutMs?: number;
}

/** The result of a turn's memory search. */
export interface Recall {
  text: string;
  used: RecalledMemory[];
}

export interface ChatInputOptions {
  text: string;
  /** The query for the search in memory and lessons. */
  searchText: string;
  runId: string;
  sessionRef: string | null;
  /** The hash of the system prompt. */
  hash: string;
  /** Null if the harness itself gives the present system prompt to a resumed session. */
  system: string | null;
  wakeCall: WakeReason | null;
  /** Whether the daemon has woken the agent. Also set in rounds and calls, whose wake-ups have no `wakeCall` here. */
  isWoken?: boolean;
  /** A memory search that the caller has already started. */
  recall?: Promise<Recall | null>;
  group?: boolean;
  /** False if the run starts a new session although one is stored. */
  continues?: boolean;
  /** An earlier turn for the same message ended before the agent had read it. */
  isRepeated?: boolean;
  call?: boolean;
  withTools?: boolean;
}

/** The unvalidated arguments of a `commit` tool call. */
export interface CommitmentWish {
  what?: unknown;
  after_task?: unknown;
  when?: unknown;
}

/** The result of a tool call, with a message for the agent. */
export interface ToolAnswer {
  ok: boolean;
  message: string;
}

export type CommitmentAnswer = ToolAnswer & { commitment?: Commitment };

export type HandOffResult = { ok: true; name: string; chat: Chat } | { ok: false; message: string };

export interface AskColleagueOptions {
  /** No person requested the turn. */
  unasked: boolean;
  external: boolean;
  chain: string[];
  fromMessage: string | null;
  flags: TaskFlags;
  run: RunCounters;
}

export interface ReceptionOptions {
  attachments?: Attachment[];
  messageId?: string;
  /** An agent handed this request off to the reception. */
  forwarded?: boolean;
  /** Create the proposed agent without asking, or derive one from the request if none is proposed. */
  createAuto?: boolean;
  /** The empty answer of an earlier run, which is used again. */
  responseId?: string | undefined;
  /** Called in the transaction that stores the message for the answer. */
  onAnswerOpened?(messageId: string): void;
  onError?(reason: string | null, fault?: RunFault): void;
}

export interface NewAgent extends Unchecked<Omit<api.NewAgent, 'name' | 'role'>> {
  name: string;
  role: string;
}
