/*
 * Drives `codex app-server` over JSON-RPC for a session that stays open between turns. `RpcWarm`
 * runs the session; the code here supplies what is particular to Codex: the handshake that resumes
 * or starts a thread, and an object for each turn. A turn sends its prompt with `ask` and then
 * collects its state from the notifications passed to `note`, until `turn/completed` turns that
 * state into the end of the run. Token reports cover the whole thread, so the `usage` callback
 * works out the turn's share.
 */
import { type Fields, fields, textOf } from '@norv/shared/json';
import {
  abortedEnd,
  type HarnessLimitSignal,
  type History,
  type RunEnd,
  type RuntimeProcess,
  type RunUsage,
  type WarmSession,
} from '../adapter.ts';
import { AnswerText } from '../claude/stream.ts';
import { type RpcChild, rpcError, UNSUPPORTED } from '../json-rpc-child.ts';
import { type RpcRun, type RpcSession, type RpcTurn, RpcWarm } from '../json-rpc-warm.ts';
import { sessionId } from '../output.ts';
import { sessionRefWith } from '../session-ref.ts';
import { changedFiles, codexFailure, codexLimitFromInfo, loginHint, startedItem } from './lines.ts';
import { type TokenTotals, tokenTotals } from './usage.ts';

export interface CodexWarmOptions {
  /** The thread to resume; null starts a new one. */
  thread: string | null;
  /**
   * The conversation so far, for the case that the thread cannot be resumed and a new one knows
   * nothing of it.
   */
  contextWithoutSession: History | undefined;
  /**
   * Sent as they are with both `thread/resume` and `thread/start`, so the names must be those of
   * the protocol.
   */
  settings: {
    model: string;
    cwd: string;
    sandbox: 'danger-full-access' | 'read-only';
    approvalPolicy: 'never';
  };
  /** Books the tokens of a turn and returns its usage. */
  usage(thread: string, totals: TokenTotals | null): RunUsage;
}

/** Communicates with a process of `codex app-server`, which works in one thread. */
export function codexWarm(process: RuntimeProcess, options: CodexWarmOptions): WarmSession {
  const { thread, contextWithoutSession, usage } = options;
  return new RpcWarm(
    process,
    {
      harness: 'codex',
      label: 'Codex',
      noSession: 'Codex: kein Thread',
      connect: (rpc) => connect(rpc, options),
      // A new object for each turn, so no error, limit or text carries over from the one before.
      // `session` is the id of the thread.
      turn: (rpc, session, run) => new CodexTurn(rpc, session, run, (totals) => usage(session, totals)),
      // Codex is configured to ask nothing, so refuse all of its requests.
      reply: () => UNSUPPORTED,
      loginHint,
    },
    { fresh: thread === null, contextWithoutSession },
  );
}

/**
 * The order is fixed by the protocol: `initialize`, then the `initialized` notification, then the
 * thread. Throws if the server refuses to initialize or yields no thread.
 */
async function connect(rpc: RpcChild, { thread, settings }: CodexWarmOptions): Promise<RpcSession> {
  const clientInfo = { name: 'norv', title: 'Norvd', version: '1' };
  const refused = rpcError(await rpc.request('initialize', { clientInfo, capabilities: null }));
  if (refused !== null) throw new Error(refused);
  rpc.notify('initialized', {});

  // A failed resume is not an error. It falls through to a new thread, which is then reported as
  // `lost`.
  if (thread !== null) {
    const { result } = await rpc.request('thread/resume', { threadId: thread, ...settings });
    const id = threadOf(result);
    if (id !== null) return { id, lost: false };
  }
  const answer = await rpc.request('thread/start', settings);
  const id = threadOf(answer.result);
  if (id === null) throw new Error(rpcError(answer) || 'Codex: Thread nicht gestartet');
  return { id, lost: thread !== null };
}

/**
 * Gives null for an error answer too, as that has no thread in its result.
 */
function threadOf(result: unknown): string | null {
  return sessionId(fields(fields(result).thread).id);
}

/**
 * One turn, from its prompt to its end. It keeps the text twice: as streamed to the reader, and as
 * completed messages for the final result.
 */
class CodexTurn implements RpcTurn {
  readonly #rpc: RpcChild;
  readonly #thread: string;
  readonly #run: RpcRun;
  readonly #usage: (totals: TokenTotals | null) => RunUsage;
  readonly #answer = new AnswerText();
  /** The completed messages. Unlike the streamed text, they omit an attempt whose connection broke. */
  readonly #messages = new AnswerText();
  /**
   * Null until `turn/start` is answered. Until then `note` cannot tell foreign events apart and
   * lets them through.
   */
  #id: string | null = null;
  /**
   * The latest report replaces the one before; they are not added up.
   */
  #totals: TokenTotals | null = null;
  #error = '';
  /**
   * Kept from an `error` notification in case `turn/completed` names no limit itself.
   */
  #limit: HarnessLimitSignal | null = null;

  constructor(rpc: RpcChild, thread: string, run: RpcRun, usage: (totals: TokenTotals | null) => RunUsage) {
    this.#rpc = rpc;
    this.#thread = thread;
    this.#run = run;
    this.#usage = usage;
  }

  /**
   * Completes when the server has accepted or refused the prompt, not when the answer is finished.
   * After acceptance, `note` ends the turn.
   */
  async ask(text: string): Promise<void> {
    const input = [{ type: 'text', text, text_elements: [] }];
    const answer = await this.#rpc.request('turn/start', { threadId: this.#thread, input });
    const refused = rpcError(answer);
    if (refused !== null) {
      return this.#run.end({ type: 'error', ...codexFailure(refused || 'Codex: Turn nicht gestartet') });
    }
    this.#id = textOf(fields(fields(answer.result).turn).id) || null;
    // A cancellation during the request found no id to interrupt, so it is made up for here.
    if (this.#run.cancelled) this.interrupt();
  }

  /**
   * Interrupts the turn. Does nothing while the turn has no id yet; `ask` then interrupts it as soon as it gets one.
   */
  interrupt(): void {
    if (this.#id === null) return;
    this.#rpc.notify('turn/interrupt', { threadId: this.#thread, turnId: this.#id }, true);
  }

  note(method: string, params: Fields): void {
    const { turnId } = params;
    // Ignore events of other turns.
    if (turnId && this.#id !== null && turnId !== this.#id) return;
    // Notifications with other methods are ignored.
    switch (method) {
      case 'turn/started':
        this.#run.push({ type: 'thinking', turnStart: true });
        break;
      case 'item/started':
        this.#started(fields(params.item));
        break;
      case 'item/agentMessage/delta':
        this.#say(textOf(params.delta), true);
        break;
      case 'item/completed':
        this.#completed(fields(params.item));
        break;
      case 'thread/tokenUsage/updated': {
        const { inputTokens, cachedInputTokens, outputTokens } = fields(fields(params.tokenUsage).total);
        this.#totals = tokenTotals(inputTokens, cachedInputTokens, outputTokens);
        break;
      }
      case 'error': {
        const error = fields(params.error);
        this.#error = textOf(error.message) || textOf(params.message) || 'Codex-Fehler';
        // While Codex retries, the limit is not final, so a turn that recovers and later fails for
        // another reason is not blamed on it. A later error without a code keeps the limit already
        // found.
        if (params.willRetry !== true) this.#limit = codexLimitFromInfo(error.codexErrorInfo) ?? this.#limit;
        break;
      }
      case 'turn/completed':
        this.#run.end(this.#endOf(fields(params.turn)));
    }
  }

  #started(item: Fields): void {
    if (item.type === 'agentMessage') {
      this.#answer.startCall();
      // Reset for each message, so that `#completed` can tell whether this one has been streamed.
      this.#answer.sawDelta = false;
    }
    for (const event of startedItem(item)) this.#run.push(event);
  }

  #completed(item: Fields): void {
    for (const event of changedFiles(item)) this.#run.push(event);
    const text = textOf(item.text);
    if (item.type !== 'agentMessage' || !text) return;
    this.#messages.startCall();
    this.#messages.add({ delta: text, fromDelta: false });
    // The reader already has the streamed text, and pushing the whole message would repeat it.
    // Without deltas, the message is sent in one piece below.
    if (this.#answer.sawDelta) return;
    this.#answer.startCall();
    this.#say(text, false);
  }

  #say(delta: string, fromDelta: boolean): void {
    // Pushes what `add` returns rather than the raw delta, since it may put a blank line between
    // two messages.
    if (delta) this.#run.push({ type: 'text', delta: this.#answer.add({ delta, fromDelta }) });
  }

  /** The costs of the model calls that an unfinished turn completed. The thread may never report them again. */
  #usageSoFar(): { usage?: RunUsage } {
    return this.#totals ? { usage: this.#usage(this.#totals) } : {};
  }

  #endOf({ status, error }: Fields): RunEnd {
    if (status === 'interrupted') return abortedEnd(this.#usageSoFar());
    if (status === 'failed') {
      const { message, codexErrorInfo } = fields(error);
      const text = textOf(message) || this.#error || 'Codex: Turn fehlgeschlagen';
      // A limit takes precedence over `codexFailure`, so such an error gets neither a fault nor
      // advice for signing in. The turn's own code counts before the remembered one.
      const limit = codexLimitFromInfo(codexErrorInfo) ?? this.#limit;
      const failure = limit ? { message: text, limit } : codexFailure(text);
      return { type: 'error', ...failure, ...this.#usageSoFar() };
    }
    // Reached for a status other than the two above. The streamed text is used only if no
    // completed message had any. Without a token report the usage is booked with null and comes
    // out as zero.
    return {
      type: 'done',
      text: this.#messages.text || this.#answer.text,
      usage: this.#usage(this.#totals),
      sessionRef: sessionRefWith('codex', this.#thread),
    };
  }
}
