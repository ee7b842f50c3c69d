/*
 * Runs a Grok process as a warm session that answers one prompt after another over JSON-RPC.
 * `grokWarm` passes the protocol's specifics to `RpcWarm`: `connect` opens or resumes the session
 * and sets the model, and a `GrokTurn` handles each prompt. During a prompt, notifications reach
 * `note`, which pushes events and collects the answer's text, until the reply to the request lets
 * `ask` end the run. `agentProfile` and `acpServers` turn a run's input into the profile text and
 * the server list that such a process needs.
 */
import { type Fields, fields, textOf } from '@norv/shared/json';
import {
  abortedEnd,
  type History,
  type RuntimeProcess,
  type RunUsage,
  type WarmInput,
  type WarmSession,
} from '../adapter.ts';
import { AnswerText } from '../claude/stream.ts';
import { type RpcAnswer, type RpcChild, type RpcReply, rpcError, UNSUPPORTED } from '../json-rpc-child.ts';
import { type RpcRun, type RpcSession, type RpcTurn, RpcWarm } from '../json-rpc-warm.ts';
import { mcpServer } from '../mcp-servers.ts';
import { count, sessionId } from '../output.ts';
import type { TokenCounts } from '../prices.ts';
import { sessionRefWith } from '../session-ref.ts';
import { BLOCKED, CHAT_TOOLS, grokFailure, grokRules, grokTool, grokToolStart, loginHint } from './tools.ts';

export interface GrokWarmOptions {
  /** The session to resume; null starts a new one. */
  session: string | null;
  contextWithoutSession: History | undefined;
  cwd: string;
  model: string;
  mcpServers: object[];
  /** Estimates the costs of a prompt's tokens. */
  estimate(tokens: TokenCounts): number;
}

/** Communicates with a process of `grok agent stdio`, which works in one session. */
export function grokWarm(process: RuntimeProcess, options: GrokWarmOptions): WarmSession {
  const { session, contextWithoutSession } = options;
  return new RpcWarm(
    process,
    {
      harness: 'grok',
      label: 'Grok',
      noSession: 'Grok: keine Session',
      connect: (rpc) => connect(rpc, options),
      turn: (rpc, id, run) => new GrokTurn(rpc, id, run, options),
      // A request other than the one for permission is declined with an error reply, so that Grok
      // doesn't wait for an answer. This fits `connect`, which announces neither file access nor a
      // terminal.
      reply: (method, params) => (method === 'session/request_permission' ? allowOnce(params) : UNSUPPORTED),
      loginHint,
    },
    { fresh: session === null, contextWithoutSession },
  );
}

/** The instructions and the restrictions of built-in tools. `grok agent` accepts them only as a file. */
export function agentProfile({ system, tools }: WarmInput): string {
  // The `tools` line limits the agent to the reading tools, so it appears only if no built-in tool
  // is allowed, which includes missing `tools`. The blocked tools are listed in both cases.
  // `toWellFormed` replaces lone surrogates, which have no valid UTF-8 form.
  return [
    '---',
    'name: norv',
    'description: Agent in Norvd',
    ...(tools?.builtin.length ? [] : [`tools: ${CHAT_TOOLS.join(', ')}`]),
    `disallowedTools: ${BLOCKED.join(', ')}`,
    '---',
    grokRules(system.toWellFormed()),
    '',
  ].join('\n');
}

/** The run's MCP servers in the format of the session protocol. */
export function acpServers({ tools }: WarmInput): object[] {
  // `mcpServer` gives the timeout in seconds and the protocol field takes milliseconds: 180
  // becomes 180,000.
  return [...mcpServer(tools)].map(([name, { url, timeout }]) => ({
    type: 'http',
    name,
    url,
    headers: [],
    _meta: { startup_timeout_ms: 30_000, tool_timeout_ms: timeout * 1000 },
  }));
}

/**
 * Opens the connection in a fixed order: `initialize`, then the session, then the model, whose
 * request needs the session's id. Throws if the first or last step is refused or no session can be
 * created.
 */
async function connect(
  rpc: RpcChild,
  { session, cwd, model, mcpServers }: GrokWarmOptions,
): Promise<RpcSession> {
  const clientCapabilities = { fs: { readTextFile: false, writeTextFile: false }, terminal: false };
  // Compared with null, not tested for truth, because an error may have an empty message and must
  // still count as one.
  const refused = rpcError(await rpc.request('initialize', { protocolVersion: 1, clientCapabilities }));
  if (refused !== null) throw new Error(refused);

  // A failed resumption is no error: the code goes on with a new session and reports the old one
  // as lost. Without a reference, no request is sent.
  const resumed =
    session !== null &&
    rpcError(await rpc.request('session/resume', { sessionId: session, cwd, mcpServers })) === null;
  const id = resumed ? session : await newSession(rpc, { cwd, mcpServers });
  const unknown = rpcError(await rpc.request('session/set_model', { sessionId: id, modelId: model }));
  if (unknown !== null) throw new Error(`Grok: Modell ${model} — ${unknown}`);
  return { id, lost: session !== null && !resumed };
}

async function newSession(rpc: RpcChild, params: object): Promise<string> {
  const answer = await rpc.request('session/new', params);
  const id = sessionId(fields(answer.result).sessionId);
  // `||` also covers an answer that has neither an error nor a usable id, and an error without a
  // text.
  if (id === null) throw new Error(rpcError(answer) || 'Grok: Session nicht gestartet');
  return id;
}

/** Allows a request for permission. The profile already restricts the tools, and Grok was configured not to ask. */
function allowOnce({ options }: Fields): RpcReply {
  const offered = Array.isArray(options) ? options.map(fields) : [];
  // Without an `allow_once` option the first one offered is selected, whatever its kind, even a
  // rejection. Only if there is no option with an id does the outcome become `cancelled`.
  const { optionId } = offered.find(({ kind }) => kind === 'allow_once') ?? offered[0] ?? {};
  const outcome = optionId === undefined ? { outcome: 'cancelled' } : { outcome: 'selected', optionId };
  return { result: { outcome } };
}

/**
 * One prompt and its answer. The collected text and the thinking state belong to this prompt
 * alone, so an instance must not be used for a second one.
 */
class GrokTurn implements RpcTurn {
  readonly #rpc: RpcChild;
  readonly #session: string;
  readonly #run: RpcRun;
  readonly #options: GrokWarmOptions;
  readonly #answer = new AnswerText();
  /**
   * True from the first thought until text or a tool call follows, so that a series of thoughts is
   * reported once.
   */
  #thinking = false;

  constructor(rpc: RpcChild, session: string, run: RpcRun, options: GrokWarmOptions) {
    this.#rpc = rpc;
    this.#session = session;
    this.#run = run;
    this.#options = options;
  }

  /**
   * The request is answered only when Grok has finished the prompt, so by then `note` has
   * collected the text. Each outcome ends the run exactly once.
   */
  async ask(text: string): Promise<void> {
    const params = { sessionId: this.#session, prompt: [{ type: 'text', text }] };
    const answer = await this.#rpc.request('session/prompt', params);
    const refused = rpcError(answer);
    if (refused !== null) {
      return this.#run.end(grokFailure(refused || 'Fehler von Grok'));
    }
    // Determined before the check for a cancellation, because a cancelled prompt has used tokens
    // too.
    const usage = this.#usage(answer);
    if (fields(answer.result).stopReason === 'cancelled') return this.#run.end(abortedEnd({ usage }));
    this.#run.end({
      type: 'done',
      text: this.#answer.text,
      usage,
      sessionRef: sessionRefWith('grok', this.#session),
    });
  }

  /**
   * Only sends the notification. The run ends in `ask`, once Grok answers the prompt with the stop
   * reason `cancelled`.
   */
  interrupt(): void {
    this.#rpc.notify('session/cancel', { sessionId: this.#session });
  }

  note(method: string, params: Fields): void {
    // The second method is Grok's own extension, prefixed with its vendor's domain.
    if (method !== 'session/update' && !method.endsWith('/session_notification')) return;
    const update = fields(params.update);
    switch (update.sessionUpdate) {
      case 'agent_thought_chunk':
        if (!this.#thinking) this.#run.push({ type: 'thinking' });
        this.#thinking = true;
        break;
      case 'agent_message_chunk': {
        const { type, text } = fields(update.content);
        const delta = type === 'text' ? textOf(text) : '';
        if (!delta) break;
        this.#thinking = false;
        // What is pushed is the return value of `add`, not the raw delta, since it may include the
        // paragraph break: after a tool call, "Da." becomes "\n\nDa.".
        this.#run.push({ type: 'text', delta: this.#answer.add({ delta, fromDelta: true }) });
        break;
      }
      case 'tool_call_delta_chunk': {
        // Null for `use_tool`, whose real name is in its input, and for `search_tool`. Neither is
        // announced early.
        const name = grokToolStart(textOf(update.name));
        if (name) this.#run.push({ type: 'toolStart', name });
        break;
      }
      case 'tool_call': {
        this.#thinking = false;
        // Text after a tool call starts a new paragraph.
        this.#answer.startCall();
        // Grok puts the tool's name into `title`. Null means a mere search for tools, which isn't
        // shown but still starts a new paragraph.
        const tool = grokTool(textOf(update.title), update.rawInput ?? {});
        if (tool) this.#run.push({ type: 'tool', ...tool });
      }
    }
  }

  /** The usage of this prompt alone. Grok includes the cached tokens in the input. */
  #usage({ result }: RpcAnswer): RunUsage {
    const { inputTokens, cachedReadTokens, outputTokens } = fields(fields(fields(result)._meta).usage);
    const cache = count(cachedReadTokens);
    // The cached tokens are subtracted because they are passed to `estimate` separately: 1200
    // input tokens with 200 cached give 1000 and 200, and `tokensIn` is 1200 again. If more are
    // reported as cached than as input, the difference is held at 0.
    const input = Math.max(0, count(inputTokens) - cache);
    const output = count(outputTokens);
    const { model, estimate } = this.#options;
    return {
      tokensIn: input + cache,
      tokensOut: output,
      usd: estimate({ input, cache, output }),
      model,
      estimated: true,
      cacheRead: cache,
    };
  }
}
