/** The JSON-RPC side of the endpoint: messages, replies, and what each method answers. */

import { setMaxListeners } from 'node:events';
import { errorText } from '@norv/shared/errors';
import { fields, textOf } from '@norv/shared/json';
import type { ProgressSetting } from './progress.ts';
import { maskAnswer, maskArguments, type Redact, textResult } from './redact.ts';
import type { McpToolDef } from './tool.ts';

/** The tools and settings of one run, which are reached with its token. */
export interface Registration {
  readonly tools: McpToolDef[];
  info: RegisterInfo;
  /** Aborts when the run signs out. */
  ended: AbortController;
  /** The tool calls in progress. Two clients with one token may use the same request id. */
  running: Set<RunningCall>;
}

interface RunningCall {
  requestId: unknown;
  cancel(): void;
}

export interface RegisterInfo {
  /** The server's name, under which the harness also lists it. */
  name?: string;
  instructions?: string;
  /** Only for tools that wait for people. Without it, every answer is plain JSON. */
  progress?: ProgressSetting;
  /** The person whose vault values are masked, in addition to those of the whole workforce. */
  userId?: string | null;
}

export type Reply = { jsonrpc: '2.0'; id: unknown } & (
  | { result: unknown }
  | { error: { code: number; message: string } }
);

/** The context of a tool call. */
export interface CallSurroundings {
  redact: Redact | null;
  /** Aborts when the harness disconnects. */
  gone: AbortSignal;
  /** While the daemon shuts down, cancellations are ignored, so that open cards outlive it. */
  isStopping(): boolean;
}

const INSTRUCTIONS = 'Werkzeuge von Norvd: Aufträge, Plan, Fortschritt, Ergebnisse, Rückfragen.';

export function failure(id: unknown, code: number, message: string): Reply {
  return { jsonrpc: '2.0', id, error: { code, message } };
}

/** Returns the reply to one message. Null for a notification and for a call that the client has cancelled. */
export async function replyTo(
  message: unknown,
  registration: Registration,
  surroundings: CallSurroundings,
): Promise<Reply | null> {
  const { id, method, params } = fields(message);
  const given = fields(params);
  if (id === undefined) {
    if (method === 'notifications/cancelled' && !surroundings.isStopping()) {
      for (const call of registration.running) if (call.requestId === given.requestId) call.cancel();
    }
    return null;
  }
  const result = (value: unknown): Reply => ({ jsonrpc: '2.0', id, result: value });
  const { tools, info } = registration;

  switch (method) {
    case 'initialize':
      return result({
        protocolVersion: given.protocolVersion ?? '2025-06-18',
        capabilities: { tools: { listChanged: false } },
        serverInfo: { name: info.name ?? 'norv', version: '0.6.0' },
        instructions: info.instructions ?? INSTRUCTIONS,
      });
    case 'ping':
      return result({});
    case 'tools/list':
      return result({
        tools: tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
      });
    case 'tools/call': {
      const tool = tools.find(({ name }) => name === given.name);
      if (!tool) return failure(id, -32602, `Unbekanntes Werkzeug: ${textOf(given.name)}`);
      const value = await callTool(id, tool, given, registration, surroundings);
      return value === null ? null : result(value);
    }
    default:
      return failure(id, -32601, `Methode nicht unterstützt: ${textOf(method)}`);
  }
}

/** Runs one tool. An exception becomes a result that the agent can read. Returns null if the client cancelled. */
async function callTool(
  requestId: unknown,
  tool: McpToolDef,
  params: Record<string, unknown>,
  { info, ended, running }: Registration,
  { redact, gone }: CallSurroundings,
): Promise<unknown> {
  const mask = (text: string) => (redact ? redact(text, info.userId ?? null) : text);

  const call = new AbortController();
  const abort = () => call.abort();
  const ends = [ended.signal, gone];
  // Each running call adds listeners, and a run may have more calls than Node allows without a warning.
  setMaxListeners(0, ...ends);
  for (const end of ends) end.addEventListener('abort', abort);
  if (ends.some((end) => end.aborted)) abort();
  let isCancelled = false;
  const cancel = () => {
    isCancelled = true;
    abort();
  };
  const entry = { requestId, cancel };
  running.add(entry);

  let result: unknown;
  try {
    const toolUseId = fields(params._meta)['claudecode/toolUseId'];
    const answer = await tool.handler(maskArguments(tool.name, fields(params.arguments), mask), {
      ...(typeof toolUseId === 'string' && { toolUseId }),
      signal: call.signal,
    });
    result = maskAnswer(tool.name, answer, mask);
  } catch (error) {
    result = { ...textResult(mask(`Fehler: ${errorText(error)}`)), isError: true };
  } finally {
    running.delete(entry);
    for (const end of ends) end.removeEventListener('abort', abort);
  }
  return isCancelled ? null : result;
}
