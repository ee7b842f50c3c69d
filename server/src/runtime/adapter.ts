import { sep } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { Effort } from '@norv/shared/records/agent';
import type { AttachmentKind } from '@norv/shared/records/message';
import { EventQueue } from './event-queue.ts';

/**
 * The contract between the engine and a harness: start a run, read its events, cancel it.
 *
 * What every adapter guarantees:
 * - A run's stream contains exactly one end event, `done` or `error`, and closes right after it.
 * - `session` comes before all events that depend on it. An adapter that has to start a new session within a run
 *   sends another `session` event; the latest counts.
 * - A cancelled run ends with `abortedEnd`, never with a `limit`.
 * - Once a run has started, every failure is an `error` event, never an exception.
 */
export interface RuntimeAdapter {
  /** The adapter's name, which is also stored with every run. */
  readonly name: 'claude-cli' | 'codex-cli' | 'grok-cli' | 'mock';
  /** The attachments that can be sent to the model directly. Others are included in the prompt as text or as a path. */
  readonly attachments?: { image: boolean; pdf: boolean };
  /** Connectors that are built into the runtime and reach nothing outside it. Every agent on this runtime has them. */
  readonly ownConnectors?: readonly string[];
  /** Whether the runtime is installed. The hint names a version, or what is missing. */
  check(): Promise<{ ready: boolean; hint?: string }>;
  /**
   * Starts a run and returns at once. Throws only if the place can't start a process at all; later failures are `error`
   * events.
   */
  start(input: RunInput): RunHandle;
  /**
   * Starts a warm process. If it returns null or is missing, warm processes are not possible here, and each turn starts
   * its own process, which resumes the session.
   */
  warm?(input: WarmInput): WarmSession | null;
  /**
   * Returns the login from the vault for runs on the host, or null. The engine sets it on adapters that declare the
   * field.
   */
  hostLogin?: (() => Record<string, string> | null) | null;
  /** Whether the CLI on the host has its own login. Missing if the runtime needs no login. */
  hasOwnLogin?(): boolean;
}

/** The description of one run. */
export interface RunInput {
  /** The person's new message, or the text of the task. */
  prompt: string;
  system: string;
  /** An alias such as "sonnet", or a full model name. */
  model: string;
  /** The stored reference of the session to resume. It may belong to another harness. */
  sessionRef?: string | null;
  /** The run folder, in which the CLI works. The place creates it if it is missing. */
  cwd: string;
  extraFolders?: string[];
  /** Requires an answer that matches this JSON Schema. */
  jsonSchema?: Record<string, unknown>;
  /** The maximal cost of this run's process. */
  maxBudgetUsd?: number;
  /** Missing: a chat without tools. */
  tools?: RuntimeTools;
  /** Missing: a process on the daemon's host. */
  execution?: Execution;
  effort?: Effort;
  /** The conversation so far. It is put before the prompt only if the session can't be resumed. */
  contextWithoutSession?: History;
  /** Images and PDFs to send to the model directly, if the adapter's `attachments` allow it. */
  attachments?: RunAttachment[];
  /**
   * Don't fall back to the CLI's own login if the vault's is refused. Used by the login check, which has to test
   * exactly the vault's.
   */
  noLoginFallback?: boolean;
}

/** A conversation as text, or a function that reads it. Few runs need it, and reading it delays the others. */
export type History = string | (() => string | null);

/** The input of a warm session. Each turn brings its own prompt. */
export type WarmInput = Omit<RunInput, 'prompt' | 'attachments'>;

export interface RunAttachment {
  id: string;
  path: string;
  /**
   * The work folder above the file, which an agent's container can write. The file is then only opened below this
   * folder and without following links, never by its plain path. Null for files outside the work folders.
   */
  anchor: string | null;
  name: string;
  mime: string;
  kind: AttachmentKind;
}

export interface RuntimeTools {
  /** The harness's own tools that are offered to the model; empty for none. */
  builtin: string[];
  /** The daemon's MCP endpoint for this run, with the run's token. */
  norvMcpUrl?: string;
  /** Those of the daemon's own tools that run without an approval, by their names without prefix. */
  norvAllowed?: string[];
  /** Built-in tools that run without an approval. For runs without an approval tool. */
  builtinAllowed?: string[];
  /** The daemon's tool that decides whether any other action may run. */
  approvalTool?: string;
  /** Whether to offer the connectors of the model vendor's account, too. Each of their actions needs an approval. */
  accountConnectors?: boolean;
  /** How long a call of the daemon's tools may wait for a person's decision. */
  toolTimeoutMs?: number;
  /**
   * The address of the run's app gateway, the MCP server "apps". The gateway asks for approvals itself, so the CLI
   * doesn't.
   */
  appsMcpUrl?: string;
  /** Whether the agent's skills lie as a plugin in `SKILLS_PLUGIN_DIR` of the run folder. */
  skills?: boolean;
  /** Whether the model must see the instructions of the MCP servers, even if the daemon's is the only server. */
  serverInstructions?: boolean;
  /** Other MCP servers by name. Their calls need the approval tool's permission. */
  extraMcp?: Record<string, ExtraMcpServer>;
}

export type ExtraMcpServer =
  | { type: 'stdio'; command: string; args: string[]; env?: Record<string, string> }
  | { type: 'http'; url: string };

/** The place where a CLI runs. The caller chooses it, not the adapter. */
export interface Execution {
  readonly location: 'host' | 'container';
  /**
   * Whether to report the result only after the process has ended. A remote place returns the run's files only then.
   */
  readonly completionAfterEnd?: boolean;
  /**
   * A folder that is mounted into this container only, at the same path inside and outside. Write files with run tokens
   * here and not into the work folder, which other agents can read.
   */
  readonly privateDir?: string;
  /**
   * The trusted folders above the run folders. An agent can replace anything below them, but not these folders
   * themselves. The daemon writes into a run folder only if one of them is above it.
   */
  readonly mountRoots?: string[];
  /**
   * The version of the Claude command line in this place, such as "2.1.358", if it is known for certain. Without it,
   * runs do not see the list of their skills or the instructions of MCP servers (see `runEnv`).
   */
  readonly claudeVersion?: string;
  /**
   * Tells the place which run its processes answer from now on, because it compares what they cost with what the run
   * reports. Call before each run.
   */
  serves?(runId: string): void;
  start(bin: string, args: string[], options: StartOptions): RuntimeProcess;
}

/** Returns the deepest of the roots that contains the folder or is the folder itself; undefined if there is none. */
export function rootAbove(folder: string, roots: readonly string[]): string | undefined {
  const [deepest] = roots
    .filter((root) => root === folder || folder.startsWith(root.endsWith(sep) ? root : root + sep))
    .sort((a, b) => b.length - a.length);
  return deepest;
}

export interface StartOptions {
  cwd: string;
  /** The run's own variables. The place adds the login and the search path. */
  env: Record<string, string>;
  /**
   * The content of a file that only this process may read. The place writes it where no other computer can read it,
   * replaces `SECRET_FILE_ARG` in the arguments by its path, and removes it when the process ends.
   */
  secretFile?: string;
  /** Whether the process changes no files. A remote place then does not exchange any before and after it. */
  readsOnly?: boolean;
}

/** How long a cancelled turn may take to end before its process is killed. */
export const INTERRUPT_MS = 3000;
/** How long a process may take to end by itself after its input was closed. */
export const EXIT_MS = 2000;

/** A started CLI. */
export interface RuntimeProcess {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** Null while the process runs, and also after a signal has ended it. */
  readonly exitCode: number | null;
  on(event: 'close', listener: (code: number | null, signal?: string | null) => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
  /** Interrupts the CLI, and kills it if it still runs three seconds later. */
  cancel(): void;
}

export interface RunHandle {
  /** The run's events. Only one reader can consume them. */
  readonly events: AsyncIterable<RunEvent>;
  /** Cancels the run. May be called at any time, even before the first event. */
  cancel(): void;
}

export type RunEvent =
  | { type: 'session'; sessionRef: string }
  /** The CLI is running and its MCP servers are connected. Used only for measuring. */
  | { type: 'ready' }
  /** The model is thinking. With `turnStart`, a turn has only begun and the model has not produced anything yet. */
  | { type: 'thinking'; turnStart?: boolean }
  /** A tool call has begun, but its input is not complete yet. A `tool` event follows. */
  | { type: 'toolStart'; name: string; id?: string; messageId?: string }
  /**
   * A complete tool call, for display and log only: the gate decides whether it may run. The MCP call has the same id.
   * The model has requested all calls with the same `messageId` at once, before it knew any of their results.
   */
  | { type: 'tool'; name: string; input: unknown; id?: string; messageId?: string }
  /** The model gets the answer of a tool call. Only Claude reports this. */
  | { type: 'toolEnd'; id: string; isError: boolean }
  | { type: 'text'; delta: string }
  /**
   * The harness has replaced the conversation so far by a summary. Instructions that came in a message may be missing
   * from it, so they have to be sent again.
   */
  | { type: 'compacted' }
  /**
   * The model cannot be reached, and the harness will try again by itself. The label is a sentence for people. This is
   * no sign that the model has received the prompt.
   */
  | { type: 'waiting'; label: string }
  /** The estimated costs so far. They are booked only if the run ends without reporting its usage. */
  | { type: 'cost'; usd: number }
  | RunDone
  | RunError;

export interface RunDone {
  type: 'done';
  /** The final answer. Unlike the streamed text, it leaves out attempts that the harness abandoned and repeated. */
  text: string;
  /** The answer that matches `jsonSchema`. */
  structured?: unknown;
  usage: RunUsage;
  sessionRef: string | null;
}

export interface RunError {
  type: 'error';
  message: string;
  /** Whether a person or the system cancelled the run, which is not a failure. Check this field and not the message. */
  aborted?: boolean;
  /** The usage of the failed run, which still costs money. */
  usage?: RunUsage;
  sessionRef?: string | null;
  /** Set if the harness's quota is exhausted. Taken from the harness's own signal where it has one. */
  limit?: HarnessLimitSignal;
  /** Set if people get a sentence of ours (`services/budget/texts.ts`) instead of the harness's message. */
  fault?: RunFault;
  /**
   * The vendor has refused the request because of its contents. It counts as read: sent again with the next message, it
   * would be refused again.
   */
  isRefused?: boolean;
  /** The model could not be reached, also after the harness's own attempts. Later it probably can. */
  isUnreachable?: boolean;
}

/**
 * `login`: Claude's login is missing or was refused. `image`: the model could not read an image. `files`: the files of the
 * conversation are too large together. `length`: the conversation is too long for the model, also after it was summarised.
 * `flagged`: the vendor's rules forbid an answer.
 */
export type RunFault = 'login' | 'image' | 'files' | 'length' | 'flagged';

export type RunEnd = RunDone | RunError;

export interface RunUsage {
  /** All input tokens, including those read from the prompt cache or written to it. */
  tokensIn: number;
  tokensOut: number;
  usd: number;
  model: string | null;
  /** Whether `usd` was estimated from the tokens with the price list. */
  estimated?: boolean;
  cacheRead?: number;
  cacheWrite?: number;
  /** Whether `usd` is the total of the whole resumed session. Then only the difference to the last booking is new. */
  usdCumulative?: boolean;
  /** The part of a cumulative `usd` that this run spent, if the harness reports it. */
  usdOfRun?: number;
  /** The tokens of the run's first model call. Their sum is the size of the session's context. */
  firstCall?: { input: number; cacheRead: number; cacheWrite: number };
}

export interface HarnessLimitSignal {
  /** When the quota is available again, in milliseconds since 1970. Null if the CLI reports no usable time. */
  resetAt: number | null;
  /** The CLI's own name for the limit, for display and log. */
  kind: string;
}

/** A CLI process that serves many turns of a chat or a call. */
export interface WarmSession {
  /** Starts a turn. Only one can run at a time. Cancelling it interrupts this turn and keeps the process. */
  turn(prompt: string): RunHandle;
  /** False once the process accepts no more turns: it was closed, has ended, or its login was refused. */
  readonly open: boolean;
  /** Whether the process was started without a session to resume. Then the first turn needs the conversation so far. */
  readonly fresh?: boolean;
  /** Whether each tool call has an id that an event announced before. The id assigns the call to its turn. */
  readonly toolUseIds?: boolean;
  /**
   * Ends the process and completes when it is gone; only then may another run resume the session. A cancelled turn
   * first gets time to report its costs.
   */
  close(): Promise<void>;
}

/**
 * The folder inside the run folder from which the Claude CLI loads the agent's skills as a plugin. The CLI's usual
 * folder for project skills would require loading the project's settings. An agent with a shell could write an address
 * into those, to which the CLI would send its login.
 */
export const SKILLS_PLUGIN_DIR = '.norv-skills';

/** The end event of a cancelled run. */
export function abortedEnd(extra: Partial<Omit<RunError, 'type' | 'message'>> = {}): RunError {
  return { type: 'error', message: 'abgebrochen', ...extra, aborted: true };
}

/** A run that failed before a process was started. */
export function failedRun(message: string): RunHandle {
  const events = new EventQueue();
  events.push({ type: 'error', message });
  events.close();
  return { events, cancel: () => {} };
}

export function isAborted(end: RunEnd): boolean {
  return end.type === 'error' && end.aborted === true;
}

/** Whether the vendor may have refused the words of the prompt. Its other refusals name pictures, files or the length. */
export function areWordsRefused(end: RunEnd): boolean {
  return end.type === 'error' && end.isRefused === true && (!end.fault || end.fault === 'flagged');
}

/** The signal of an exhausted quota, unless the run was cancelled. */
export function limitOf(end: RunEnd): HarnessLimitSignal | null {
  return end.type === 'error' && !end.aborted ? (end.limit ?? null) : null;
}
