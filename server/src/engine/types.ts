import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { RecalledMemory } from '@norv/shared/records/memory';
import type { Attachment } from '@norv/shared/records/message';
import type { Commitment } from '@norv/shared/records/routine';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { NodeConnection } from '#neighbours/computers.ts';
import type { GroupRun } from '#neighbours/rounds.ts';
import type { RunOutcome } from '#neighbours/routines.ts';
import type { CallUtterance } from '#neighbours/tasks.ts';
import type { Execution, RunEnd, RunEvent, WarmSession } from '#runtime/adapter.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { Engine } from './index.ts';

export type { RunMarks } from '#db/store/runs.ts';

/** How a message comes in. */
export interface SendOptions {
  /** The turn belongs to this live artifact. */
  artifactId?: string;
  /** In a round: the message to which this one replies, as it was sent. */
  threadId?: unknown;
  /** Who writes; missing: the chat's person. */
  userId?: string;
  /** The daemon wrote the text in the person's name: it decides no card and is nobody's word. */
  byNorvd?: boolean;
}

/** The turn that runs in a chat. */
export interface ActiveTurn {
  runId: string;
  /** Missing in a turn of a call, and for the reception. */
  agentId?: string;
  cancel(): void;
}

/** A turn from its queue to the end of its harness. Whoever starts a harness for it looks at the mark. */
export interface StartingTurn {
  agentId: string | null;
  /** Somebody stopped it: no harness may start any more. */
  cancelled: boolean;
}

/** What a turn is beside its prompt. */
export interface RunAgentOptions {
  /** The person's message that the turn answers. */
  messageId?: string;
  /** The agents that had this request before, in a hand-off chain. */
  chain?: string[];
  /** Nobody wrote: the agent was woken. */
  wakeCall?: WakeReason;
  attachments?: Attachment[];
  call?: CallTurn;
  /** The live artifact that the turn is about. */
  artifactId?: string;
  /** Milliseconds since 1970. */
  queuedAt?: number;
  onStart?(runId: string): void;
  /** How a wake-up ended. */
  onOutcome?(outcome: RunOutcome): void;
  group?: GroupRun;
  /** The turn is repeated after an exhausted quota, in the same bubble. */
  retry?: { count: number; responseId: string | null };
  external?: ExternalRun;
  /** The key under which the run's share of the cost limit is reserved already. */
  externalHold?: string;
}

/** What a run did through its tools. A warm process counts on through all its turns. */
export interface RunCounters {
  /** How many promises. */
  commitments: number;
  /** The tasks it made. */
  tasks: string[];
  /** In a round: why the agent had nothing to add, possibly empty. */
  passed?: string | null;
}

/** Marks a run that somebody outside triggered, and counts the tasks that came of it. */
export interface ExternalRun {
  tasks: number;
}

/** Why an agent runs without a message. */
export type WakeReason =
  | { kind: 'commitment'; commitmentId: string }
  | { kind: 'heartbeat' }
  /** A person granted the app that was asked for on this card. */
  | { kind: 'app'; messageId: string }
  | { kind: 'routine'; routineId: string }
  /** `trigger` says what happened on the artifact. */
  | { kind: 'artifact'; artifactId: string; trigger: string };

/** Where one run executes. */
export interface RunLocation {
  /** Missing: on the daemon's machine. */
  execution?: Execution;
  /** How the run reaches the daemon. */
  norvUrl: string;
  /** Gives the computer back; works once. */
  free(): void;
  /** The run has a browser in the agent's computer. */
  browser: boolean;
  /** Why it has no computer although it wanted one. */
  withoutComputer: string | null;
  computerKey: string;
  /** The computer was refused: the run must not start anywhere else instead. */
  refused?: string;
}

/** What a run asks of its place. */
export interface LocationWish {
  /** The computer key. */
  key: string;
  browser?: boolean;
  /** Only the first action in the browser waits for it. */
  lazyBrowser?: boolean;
  /** Not on a person's Mac. */
  serverOnly?: boolean;
  /** Called just before the computer is started or taken. */
  onStart?(): void;
  /** Asked first when a computer is needed; false gives it up. */
  beforeEnsure?(): Promise<boolean>;
}

export interface ClaudeLocation {
  location: 'container' | 'host';
  /** Why not in the container, in German. */
  reason: string | null;
}

/** The folders that a connected Mac reads for an agent. */
export interface MacFilesNode {
  node: NodeConnection;
  folders: { id: string; label: string }[];
  /** The labels of those that are switched off. */
  off: string[];
}

/** Sees each event of a run before it is handled. */
export interface RunTimer {
  event(event: RunEvent): void;
}

/** The message that grows while an agent answers. */
export interface Bubble {
  messageId: string;
  chatId: string;
}

/** The harness process that a chat keeps between turns. */
export interface ChatWarm {
  agentId: string;
  session: WarmSession;
  /** A turn with another key gets another process. */
  key: string;
  toolHash: string;
  /** The instructions that it was started with. */
  system: string;
  /** Null in a chat without tools. */
  gate: ChatGate | null;
  /** The turn running now; the process's tools read it when they are called. */
  ctx: { fromMessage: string | null; original: string; runId: string | null };
  run: RunCounters;
  spawnedMs: number;
  turns: number;
  /** A turn is prepared or runs: nobody closes the process. */
  busy: boolean;
  lastUsed: number;
  timer: NodeJS.Timeout | null;
  /** Signs out its tools and gives the computer back. */
  release(): void;
}

/** A started process with what it was started with. */
export interface SpawnedWarm {
  session: WarmSession;
  system: string;
  /** The conversation so far. */
  before: string;
  release(): void;
}

/** The agent's side of a call. */
export interface CallEngine {
  /** Whether one process serves the whole call; false: each turn starts anew. */
  ready: Promise<boolean>;
  /** Whether the chat belongs to the call already. */
  inUse(): boolean;
  turn(prompt: string, turn: CallTurn): { cancel(): void };
  /** Hangs up: the chat goes on with what waits in it. */
  end(): void;
}

/** One utterance of a call. */
export interface CallTurn {
  /** The person's words, for the memory. */
  searchText: string;
  onDelta(piece: string): void;
  onTool(name: string): void;
  /** The turn doesn't run, and why. */
  onObstacle(message: string): void;
  /** `end` is missing when it never ran. */
  onEnd(result: { text: string; end: RunEnd | null }): void;
  /** Set by the engine, as is `recalled`. */
  runId?: string;
  recalled?: RecalledMemory[];
  /** This and the next are set when the turn is queued, unless they are there. */
  startedAt?: Timestamp;
  utteranceId?: string;
  quickCall?: boolean;
  typed?: boolean;
  /** It comes from the daemon and not from the person. */
  wakeCall?: boolean;
  cancelled?: boolean;
}

/** Says a due promise in a running call. `done` is called once. */
export type CallWake = (text: string, done: (result: CallWakeResult) => void) => void;

export type CallWakeResult =
  | { kind: 'said' }
  | { kind: 'silent' }
  /** Hung up or interrupted before it was said. */
  | { kind: 'returned' }
  | { kind: 'error'; message?: string };

/** For whom and why a turn's tools are made. The functions are asked at each call: tools outlive a turn. */
export interface TurnToolsContext {
  /** The person's request word for word. */
  original(): string;
  fromMessage(): string | null;
  chain: string[];
  wakeCall: WakeReason | null;
  run: RunCounters;
  group: GroupRun | null;
  call?: boolean;
  /** In a call: whether the turn comes from the daemon. Throws when the tool call belongs to no turn. */
  wakeNow?(): boolean;
  runKey?(): string | null;
  external?: ExternalRun | null;
  callUtterance?(): CallUtterance | null;
  /** The turn works with files, web and shell. */
  withTools?: boolean;
}

/** What the handlers of the engine's own chat tools are given. */
export interface ToolTurn {
  agent: Agent;
  chat: Chat;
  context: TurnToolsContext;
  /** The CEO speaks in its own conversation. */
  ceoRun: boolean;
  /** Nobody wrote, in no turn for which the tools are made. */
  wake: boolean;
  /** A routine woke the agent that a person set up by the clock: it counts as asked. */
  userRoutine: boolean;
  /** Somebody outside can have caused the run. */
  external: boolean;
  /** Whether nobody asked for the turn that runs now. Throws in a call when the tool call belongs to no turn. */
  unasked(): boolean;
}

/** Answers the agent in German; a refusal is an answer, too. */
export type ToolHandler = (
  engine: Engine,
  turn: ToolTurn,
  args: Record<string, unknown>,
) => string | Promise<string>;

export interface TurnTools {
  tools: McpToolDef[];
  /** Those that the harness may call without asking. */
  allowed: string[];
  gate: ChatGate | null;
  /** The tools of apps, which have an endpoint of their own. */
  apps: McpToolDef[];
}

/** The harness's own tools in a chat run. */
export interface BuiltinTools {
  builtin: string[];
  builtinAllowed?: string[];
  approvalTool?: string;
  toolTimeoutMs?: number;
}

/** What the memory found for a turn. */
export interface Recall {
  text: string;
  used: RecalledMemory[];
}

export interface ChatInputOptions {
  text: string;
  /** What memory and lessons are searched for. */
  searchText: string;
  runId: string;
  sessionRef: string | null;
  /** The hash of `system`. */
  hash: string;
  system: string;
  wakeCall: WakeReason | null;
  /** A search that runs already. */
  recall?: Promise<Recall | null>;
  group?: boolean;
  /** False: the run begins a new session although one is stored. */
  continues?: boolean;
  call?: boolean;
  withTools?: boolean;
}

/** What an agent wants to promise, as its tool call says it. */
export interface CommitmentWish {
  what?: unknown;
  after_task?: unknown;
  when?: unknown;
}

/** An answer for the agent. */
export interface ToolAnswer {
  ok: boolean;
  message: string;
}

export type CommitmentAnswer = ToolAnswer & { commitment?: Commitment };

export type HandOffResult = { ok: true; name: string; chat: Chat } | { ok: false; message: string };

export interface AskColleagueOptions {
  /** Nobody asked for the turn. */
  unasked: boolean;
  external: boolean;
  chain: string[];
  fromMessage: string | null;
  call?: boolean;
  run: RunCounters;
}

export interface ReceptionOptions {
  attachments?: Attachment[];
  messageId?: string;
  /** A colleague handed the request on. */
  forwarded?: boolean;
  /** Creates the proposed agent at once, or one made from the request. */
  createAuto?: boolean;
  onError?(reason: string | null): void;
}

export interface NewAgent {
  name: string;
  role: string;
  description?: unknown;
  level?: unknown;
  harness?: unknown;
  visibility?: unknown;
  incognito?: unknown;
  voiceWish?: unknown;
}

export interface AgentWithChat {
  agent: Agent;
  chat: Chat;
}
