import { rmSync, writeFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { Effort, Harness } from '@norv/shared/records/agent';
import type { AttachmentKind } from '@norv/shared/records/message';
import { makeTempFolder } from '#base/temp-folder.ts';

/**
 * The one contract between the engine and whatever carries a run: start it, read its events, cancel it.
 *
 * What every adapter guarantees:
 * - A run's stream holds exactly one end event, `done` or `error`, and closes right after it.
 * - `session` comes before what depends on it. An adapter that has to start anew within a run sends another
 *   one; the latest counts.
 * - A cancelled run ends with `abortedEnd`, never with a `limit`.
 * - Once a run has started, every failure is an `error` event, never an exception.
 */
export interface RuntimeAdapter {
  /** Also stored with every run record. */
  readonly name: 'claude-cli' | 'codex-cli' | 'grok-cli' | 'mock';
  /** What can go to the model directly; everything else goes into the prompt as text or path. */
  readonly attachments?: { image: boolean; pdf: boolean };
  /** Connectors that are part of the runtime and reach nothing outside it: every agent on it has them. */
  readonly ownConnectors?: readonly string[];
  /** Whether the runtime is installed. The hint names a version, or what is missing. */
  check(): Promise<{ ready: boolean; hint?: string }>;
  /**
   * Returns at once. Fails only where the place can't start a process at all; whatever goes wrong later
   * arrives as an `error` event.
   */
  start(input: RunInput): RunHandle;
  /** Null, like a missing member: not possible here, so every turn starts anew and resumes its session. */
  warm?(input: WarmInput): WarmSession | null;
  /** Set by the engine, on adapters that have the field: the vault's login for runs on the host, or null. */
  hostLogin?: (() => Record<string, string> | null) | null;
  /** Whether the CLI on the host has a login of its own; missing: it needs none. */
  hasOwnLogin?(): boolean;
}

/** The description of one run. */
export interface RunInput {
  /** The person's new message, or the text of the task. */
  prompt: string;
  system: string;
  /** An alias such as "sonnet", or a full model name. */
  model: string;
  /** The stored reference of the session to resume, of whichever harness. */
  sessionRef?: string | null;
  /** The run folder: the CLI's working folder. The place creates it where it is missing. */
  cwd: string;
  extraFolders?: string[];
  /** Forces an answer that follows this JSON Schema. */
  jsonSchema?: Record<string, unknown>;
  /** Hard limit for what this run's process may cost. */
  maxBudgetUsd?: number;
  /** Missing: a chat without tools. */
  tools?: RuntimeTools;
  /** Missing: a process on the daemon's host. */
  execution?: Execution;
  effort?: Effort;
  /** The conversation so far, put before the prompt only where the session can't be resumed. */
  contextWithoutSession?: string;
  /** Images and PDFs for the model itself, as far as the adapter's `attachments` go. */
  attachments?: RunAttachment[];
  /** The vault's login counts, or none: for the login check, which tests exactly that one. */
  noLoginFallback?: boolean;
}

/** What a warm session starts from; prompts come with its turns. */
export type WarmInput = Omit<RunInput, 'prompt' | 'attachments'>;

export interface RunAttachment {
  id: string;
  path: string;
  /**
   * The work folder above the file, which an agent's container can write: the file is then read link-safely
   * below it and never by its plain path. Null outside the work folders.
   */
  anchor: string | null;
  name: string;
  mime: string;
  kind: AttachmentKind;
}

export interface RuntimeTools {
  /** The harness's own tools offered to the model; empty: none. */
  builtin: string[];
  /** The daemon's MCP endpoint for this run, with the run's token. */
  norvMcpUrl?: string;
  /** The daemon's own tools that run without asking, without prefix. */
  norvAllowed?: string[];
  /** Built-in tools that run without asking, for runs without an approval tool. */
  builtinAllowed?: string[];
  /** The daemon's own tool that decides every other action. */
  approvalTool?: string;
  /** Also offer the connectors of the model vendor's account; each of their actions needs approval. */
  accountConnectors?: boolean;
  /** How long one of the daemon's tools may block while a person decides. */
  toolTimeoutMs?: number;
  /** The run's app gateway, MCP server "apps". It asks for approval itself, so the CLI doesn't. */
  appsMcpUrl?: string;
  /** The agent's skills lie as a plugin in `SKILLS_PLUGIN_DIR` of the run folder. */
  skills?: boolean;
  /** The model must see the instructions of the MCP servers, even if the daemon's own is the only one. */
  serverInstructions?: boolean;
  /** Further MCP servers by name; their calls pass the approval tool. */
  extraMcp?: Record<string, ExtraMcpServer>;
}

export type ExtraMcpServer =
  | { type: 'stdio'; command: string; args: string[]; env?: Record<string, string> }
  | { type: 'http'; url: string };

/** The place where a CLI runs. The caller chooses it, never the adapter. */
export interface Execution {
  readonly location: 'host' | 'container';
  /** Report the result only after the process has ended: the files of a remote place come back only then. */
  readonly completionAfterEnd?: boolean;
  /**
   * A folder mounted into this container alone, at the same path on both sides. Files with run tokens belong
   * here and not into the work folder, which other agents read.
   */
  readonly privateDir?: string;
  /**
   * The trusted roots of which one must lie above the run folder: an agent can swap whatever is below them,
   * but not the roots. The daemon writes nothing into a run folder without such a root.
   */
  readonly mountRoots?: string[];
  /**
   * The version of the Claude command line in this place, such as "2.1.358", if it is known for certain. Without it,
   * runs do not see the list of their skills or the instructions of MCP servers (see `runEnv`).
   */
  readonly claudeVersion?: string;
  start(bin: string, args: string[], options: StartOptions): RuntimeProcess;
}

/** The deepest of the roots that holds a folder or is it; undefined when none does. */
export function rootAbove(folder: string, roots: readonly string[]): string | undefined {
  const [deepest] = roots
    .filter((root) => root === folder || folder.startsWith(root.endsWith(sep) ? root : root + sep))
    .sort((a, b) => b.length - a.length);
  return deepest;
}

export interface StartOptions {
  cwd: string;
  /** Only the run's own variables: the place adds login and search path. */
  env: Record<string, string>;
  /**
   * The content of a file for this process alone. The place writes it where no other computer can read it,
   * puts its path where `SECRET_FILE_ARG` stands, and removes it with the end of the process.
   */
  secretFile?: string;
}

/** A started CLI. */
export interface RuntimeProcess {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** Null while it runs, and for good after a signal has ended it. */
  readonly exitCode: number | null;
  on(event: 'close', listener: (code: number | null, signal?: string | null) => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
  /** Interrupts the CLI, and kills it when it still runs three seconds later. */
  cancel(): void;
}

export interface RunHandle {
  /** For one reader. */
  readonly events: AsyncIterable<RunEvent>;
  /** May come at any time, also before the first event. */
  cancel(): void;
}

export type RunEvent =
  | { type: 'session'; sessionRef: string }
  /** The CLI runs and its MCP servers are connected; only for measuring. */
  | { type: 'ready' }
  /** `turnStart`: just the beginning of a turn, the model has not put out anything yet. */
  | { type: 'thinking'; turnStart?: boolean }
  /** A call whose input isn't known yet; `tool` follows. */
  | { type: 'toolStart'; name: string; id?: string }
  /** For display and log: whether the call may run is decided elsewhere. The MCP call carries the same id. */
  | { type: 'tool'; name: string; input: unknown; id?: string }
  | { type: 'text'; delta: string }
  /** The estimated costs so far. They are booked only for a run that ends without a usage of its own. */
  | { type: 'cost'; usd: number }
  | RunDone
  | RunError;

export interface RunDone {
  type: 'done';
  /** The final answer. Unlike the streamed text, it omits what the harness abandoned and tried again. */
  text: string;
  /** The answer that follows `jsonSchema`. */
  structured?: unknown;
  usage: RunUsage;
  sessionRef: string | null;
}

export interface RunError {
  type: 'error';
  message: string;
  /** Cancelled by a person or by the system, which is no failure. The message never tells. */
  aborted?: boolean;
  /** What the run cost all the same. */
  usage?: RunUsage;
  sessionRef?: string | null;
  /** The harness's quota is exhausted, by its own signal and never by the wording of a message. */
  limit?: HarnessLimitSignal;
}

export type RunEnd = RunDone | RunError;

export interface RunUsage {
  /** All input, with what came from the prompt cache or was written to it. */
  tokensIn: number;
  tokensOut: number;
  usd: number;
  model: string | null;
  /** `usd` was computed from the tokens with the price list. */
  estimated?: boolean;
  cacheRead?: number;
  cacheWrite?: number;
  /** `usd` is the sum over the whole resumed session: only the difference to its last booking is new. */
  usdCumulative?: boolean;
  /** The part of a cumulative `usd` that this run spent itself, if the harness reports it. */
  usdOfRun?: number;
  /** The run's first model call alone: its sum is the size of the session's context. */
  firstCall?: { input: number; cacheRead: number; cacheWrite: number };
}

export interface HarnessLimitSignal {
  /** Milliseconds since 1970, or null where the CLI names no usable time. */
  resetAt: number | null;
  /** The CLI's own word for the limit, for display and log. */
  kind: string;
}

/** A CLI process that lives for many turns of a chat or a call. */
export interface WarmSession {
  /** One turn at a time. Cancelling it interrupts this turn only. */
  turn(prompt: string): RunHandle;
  /** False once the process takes no more turns: it was closed, has died, or its login was refused. */
  readonly open: boolean;
  /** Started without a session to resume, so the first turn needs the conversation so far. */
  readonly fresh?: boolean;
  /** Each tool call was announced before under the id it carries, which binds it to its turn. */
  readonly toolUseIds?: boolean;
  /**
   * Completes when the process is really gone; only then may another run take over the session. A cancelled turn
   * first gets the time to report its costs.
   */
  close(): Promise<void>;
}

export type SessionHarness = Harness;

/** Before the reference of a session that the session limit has ended: it belongs to no harness any more. */
export const ENDED_PREFIX = 'ended';

/** The reference as it is stored. Claude's stays bare, as it was before other harnesses came. */
export function sessionRefWith(harness: SessionHarness, id: string): string {
  return harness === 'claude' ? id : `${harness}:${id}`;
}

export function endedSessionRef(ref: string): string {
  return `${ENDED_PREFIX}:${ref}`;
}

const PREFIXED_REF = new RegExp(`^(codex|grok|${ENDED_PREFIX}):(.+)$`, 's');

/** The harness's own session id, or null where the stored reference is another's, ended or missing. */
export function ownSession(ref: string | null | undefined, harness: SessionHarness): string | null {
  if (!ref) return null;
  const prefixed = PREFIXED_REF.exec(ref);
  if (!prefixed) return harness === 'claude' ? ref : null;
  const [, prefix, id] = prefixed;
  return prefix === harness && id ? id : null;
}

/** The prompt of a fresh start, with the conversation so far in front. */
export function withContext(prompt: string, context: string | null | undefined): string {
  const before = context?.trim();
  return before ? `${before}\n\n---\n\n${prompt}` : prompt;
}

/**
 * The folder in the run folder from which the Claude CLI loads the agent's skills as a plugin. Its usual
 * folder for project skills would need the project's settings, and an agent with a shell could write there
 * an address that receives the login.
 */
export const SKILLS_PLUGIN_DIR = '.norv-skills';

/** The end of a cancelled run. */
export function abortedEnd(extra: Partial<Omit<RunError, 'type' | 'message'>> = {}): RunError {
  return { type: 'error', message: 'abgebrochen', ...extra, aborted: true };
}

/** A run that failed before anything started. */
export function failedRun(message: string): RunHandle {
  const events = new EventQueue();
  events.push({ type: 'error', message });
  events.close();
  return { events, cancel: () => {} };
}

export function isAborted(end: RunEnd): boolean {
  return end.type === 'error' && end.aborted === true;
}

/** The quota signal of a run that failed on its own. */
export function limitOf(end: RunEnd): HarnessLimitSignal | null {
  return end.type === 'error' && !end.aborted ? (end.limit ?? null) : null;
}

/**
 * Stands in the arguments for the secret file's path. No process can be started with a NUL byte in its
 * arguments, so a place that forgets to put the path in fails instead of starting without it.
 */
export const SECRET_FILE_ARG = '\0norv-secret-file';

export function withSecretPath(args: string[], path: string | null): string[] {
  return path === null ? args : args.map((arg) => (arg === SECRET_FILE_ARG ? path : arg));
}

export interface SecretFile {
  path: string;
  /** Never fails and works once: it is called by whichever comes first, the end or a failed start. */
  remove(): void;
}

/** The secret file of a process on the host, in a folder of its own. */
export function hostSecretFile(content: string): SecretFile {
  const folder = makeTempFolder('run');
  const path = join(folder, 'secret.json');
  let removed = false;
  const remove = () => {
    if (removed) return;
    removed = true;
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // The process has ended: nobody is left who could do anything about it.
    }
  };
  try {
    writeFileSync(path, content, { mode: 0o600, flag: 'wx' });
  } catch (error) {
    remove();
    throw error;
  }
  return { path, remove };
}

/** Turns pushed events into the stream of a run: unbounded, in order, for one reader. */
export class EventQueue<T extends object = RunEvent> implements AsyncIterable<T> {
  #kept: T[] = [];
  #closed = false;
  #waiting: ((result: IteratorResult<T, undefined>) => void) | null = null;

  /** Lost once the queue is closed. */
  push(item: T): void {
    if (this.#closed) return;
    if (this.#waiting) this.#answer({ value: item, done: false });
    else this.#kept.push(item);
  }

  /** What was pushed before is still delivered. */
  close(): void {
    this.#closed = true;
    this.#answer({ value: undefined, done: true });
  }

  [Symbol.asyncIterator](): AsyncIterator<T, undefined> {
    return { next: () => this.#next() };
  }

  #next(): Promise<IteratorResult<T, undefined>> {
    const item = this.#kept.shift();
    if (item) return Promise.resolve({ value: item, done: false });
    if (this.#closed) return Promise.resolve({ value: undefined, done: true });
    return new Promise((resolve) => {
      this.#waiting = resolve;
    });
  }

  #answer(result: IteratorResult<T, undefined>): void {
    const waiting = this.#waiting;
    this.#waiting = null;
    waiting?.(result);
  }
}
