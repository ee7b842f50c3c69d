import { randomUUID } from 'node:crypto';
import { request } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '@norv/shared/errors';
import {
  abortedEnd,
  type RunEvent,
  type RunHandle,
  type RunInput,
  type RuntimeAdapter,
  type WarmInput,
  type WarmSession,
} from '../adapter.ts';
import { EventQueue } from '../event-queue.ts';
import { ownSession } from '../session-ref.ts';
import { schemaAnswer } from './answers.ts';
import {
  type AppInvocation,
  defaultScript,
  type MockScript,
  type NorvInvocation,
  type ScriptRun,
  type ToolInput,
  type ToolInvocation,
  TRIAL_MAILBOX,
} from './script.ts';

/**
 * Simulates runs without a model, for machines without an agent command line and for tests. It streams answers word by
 * word and calls the daemon's tools through the run's MCP endpoint like a real agent, so that tasks, approvals and
 * proposals are created in the normal way.
 */
export class MockAdapter implements RuntimeAdapter {
  readonly name = 'mock';
  readonly attachments = { image: true, pdf: true };
  readonly ownConnectors = [TRIAL_MAILBOX];
  /** The inputs of all runs, including warm turns. */
  readonly runs: RunInput[] = [];
  /** All calls of the daemon's own tools, and calls of apps as "apps:<name>". */
  readonly protocol: { tool: string; input: object; result: string }[] = [];
  /**
   * Set to false to keep `runs` and `protocol` empty. They contain whole prompts and would grow for as long as a daemon
   * runs.
   */
  records = true;
  /** Answers runs that ask for a JSON schema. If it returns undefined, the canned answer is used. */
  structured?: (input: RunInput) => unknown;
  /** Set to false to simulate harnesses whose tool calls have no id. */
  toolUseIds = true;
  warmStarted = 0;
  /** Set to true to disable warm processes. */
  warmFrom = false;

  readonly #delay: number;
  readonly #script: MockScript;

  /** `delay` is the time between two pieces of text in milliseconds. */
  constructor(delay = 15, script: MockScript = defaultScript) {
    this.#delay = delay;
    this.#script = script;
  }

  async check() {
    return { ready: true, hint: 'Deine Agenten antworten nur zur Probe, ohne Modell.' };
  }

  start(input: RunInput): RunHandle {
    if (this.records) this.runs.push(input);
    const queue = new EventQueue();
    const cancelled = new AbortController();
    // Start asynchronously, so that the caller has its handle before the script acts.
    queueMicrotask(() => this.#run(input, queue, cancelled.signal));
    return { events: queue, cancel: () => cancelled.abort() };
  }

  warm(input: WarmInput): WarmSession | null {
    if (this.warmFrom) return null;
    this.warmStarted += 1;
    const resumed = ownSession(input.sessionRef, 'claude');
    const sessionRef = resumed ?? randomUUID();
    let open = true;
    return {
      get open() {
        return open;
      },
      fresh: resumed === null,
      toolUseIds: this.toolUseIds,
      turn: (prompt) => this.start({ ...input, prompt, sessionRef }),
      close: async () => {
        open = false;
      },
    };
  }

  async #run(input: RunInput, queue: EventQueue, signal: AbortSignal): Promise<void> {
    const sessionRef = ownSession(input.sessionRef, 'claude') ?? randomUUID();
    queue.push({ type: 'session', sessionRef });
    if (!this.toolUseIds) queue.push({ type: 'thinking', turnStart: true });
    try {
      signal.throwIfAborted();
      // A cancelled run ends at once, even if its script still waits for something.
      const answer = await Promise.race([this.#answer(input, queue, signal), abortOf(signal)]);
      signal.throwIfAborted();
      for (const delta of answer.text.split(/(\s+)/).filter(Boolean)) {
        queue.push({ type: 'text', delta });
        if (this.#delay > 0) await sleep(this.#delay, undefined, { signal });
      }
      queue.push({ type: 'done', ...answer, usage: usageOf(input, answer.text), sessionRef });
    } catch (error) {
      const message = `Mock-Fehler: ${errorText(error)}`;
      queue.push(signal.aborted ? abortedEnd() : { type: 'error', message });
    }
    queue.close();
  }

  async #answer(
    input: RunInput,
    queue: EventQueue,
    signal: AbortSignal,
  ): Promise<{ text: string; structured?: unknown }> {
    if (input.jsonSchema) {
      const structured = this.structured?.(input);
      return structured === undefined
        ? schemaAnswer(input)
        : { text: JSON.stringify(structured), structured };
    }
    let said = '';
    const say = (piece: string) => {
      said += piece;
    };
    const answer = await this.#script({
      input,
      say,
      ...this.#tools(input, (event) => queue.push(event), signal),
    });
    return { text: said + answer };
  }

  #tools(
    input: RunInput,
    push: (event: RunEvent) => void,
    signal: AbortSignal,
  ): Pick<ScriptRun, 'norv' | 'tool' | 'app' | 'appTools'> {
    const { norvMcpUrl, appsMcpUrl, approvalTool } = input.tools ?? {};

    const norv: NorvInvocation = async (name, args, { after, announceAfter } = {}) => {
      if (!norvMcpUrl) throw new Error('kein Norv-MCP');
      const id = this.toolUseIds ? `toolu_mock_${randomUUID()}` : null;
      const announce = () =>
        push({ type: 'tool', name: `mcp__norv__${name}`, input: args, ...(id && { id }) });
      if (announceAfter === undefined) announce();
      else if (announceAfter !== 'never') setTimeout(announce, announceAfter);
      await after;

      const params = { name, arguments: args, ...(id && { _meta: { 'claudecode/toolUseId': id } }) };
      const { result, error } = await rpc(norvMcpUrl, 'tools/call', params, after ? undefined : signal);
      const answer = result?.content?.[0]?.text ?? error?.message ?? '';
      if (this.records) this.protocol.push({ tool: name, input: args, result: answer });
      return answer;
    };

    const tool: ToolInvocation = async (name, asked) => {
      push({ type: 'tool', name, input: asked });
      if (!approvalTool) return { executed: false, message: 'kein Freigabe-Werkzeug', input: asked };
      const decision = await norv(approvalTool, { tool_name: name, input: asked });
      const answer: ApprovalAnswer = JSON.parse(decision);
      return answer.behavior === 'allow'
        ? { executed: true, message: 'ok', input: answer.updatedInput ?? asked }
        : { executed: false, message: answer.message ?? '', input: asked };
    };

    const app: AppInvocation = async (name, args) => {
      if (!appsMcpUrl) return null;
      push({ type: 'tool', name: `mcp__apps__${name}`, input: args });
      const { result, error } = await rpc(appsMcpUrl, 'tools/call', { name, arguments: args }, signal);
      const content = result?.content?.map((part) => part.text ?? '').join('');
      const answer = content ?? error?.message ?? '';
      if (this.records) this.protocol.push({ tool: `apps:${name}`, input: args, result: answer });
      return { text: answer, isError: Boolean(error || result?.isError) };
    };

    const appTools = async () => {
      if (!appsMcpUrl) return [];
      const { result } = await rpc(appsMcpUrl, 'tools/list', {}, signal);
      return result?.tools?.map(({ name }) => name) ?? [];
    };

    return { norv, tool, app, appTools };
  }
}

/** Simulated usage that grows with the length of the text. It costs nothing, because no model has answered. */
function usageOf({ system, prompt, model }: RunInput, answer: string) {
  const tokensIn = Math.ceil((system.length + prompt.length) / 4);
  const tokensOut = Math.ceil(answer.length / 4);
  return { tokensIn, tokensOut, usd: 0, model: `mock-${model}` };
}

function abortOf(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    if (signal.aborted) reject(signal.reason);
  });
}

interface ApprovalAnswer {
  behavior: string;
  updatedInput?: ToolInput;
  message?: string;
}

interface RpcReply {
  result?: { content?: { text?: string }[]; isError?: boolean; tools?: { name: string }[] };
  error?: { message: string };
}

/**
 * Sends a JSON-RPC call over plain HTTP. `fetch` is unsuitable because it gives up after five minutes, and a person may
 * take longer to approve an action.
 */
function rpc(url: string, method: string, params: object, signal?: AbortSignal): Promise<RpcReply> {
  return new Promise((resolve, reject) => {
    const headers = { 'content-type': 'application/json' };
    const call = request(url, { method: 'POST', headers, agent: false, signal }, (response) => {
      text(response)
        .then((body) => resolve(JSON.parse(body)))
        .catch(reject);
    });
    call.on('error', reject);
    call.end(JSON.stringify({ jsonrpc: '2.0', id: randomUUID(), method, params }));
  });
}
