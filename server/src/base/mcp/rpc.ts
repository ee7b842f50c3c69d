/** The JSON-RPC side of the endpoint: messages, replies, and what each method answers. */

import { errorText } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import type { ProgressSetting } from './progress.ts';
import { APPROVAL_TOOL, permittedAsAsked, type Redact, redactValue } from './redact.ts';
import type { McpToolDef } from './tool.ts';

/** What a run reaches under its token. */
export interface Registration {
  tools: McpToolDef[];
  info: RegisterInfo;
  /** Aborts when the run signs out. */
  ended: AbortController;
}

export interface RegisterInfo {
  /** The server's name; the harness lists it under the same one. */
  name?: string;
  instructions?: string;
  /** Only for tools that wait for people; without it every answer is plain JSON. */
  progress?: ProgressSetting;
  /** Whose vault values are masked besides those of the whole workforce. */
  userId?: string | null;
}

export type Reply = { jsonrpc: '2.0'; id: unknown } & (
  | { result: unknown }
  | { error: { code: number; message: string } }
);

/** What a message brings along for the tool that it calls. */
export interface CallSurroundings {
  redact: Redact | null;
  /** Aborts when the harness goes away. */
  gone: AbortSignal;
}

const INSTRUCTIONS = 'Werkzeuge von Norvd: Aufträge, Plan, Fortschritt, Ergebnisse, Rückfragen.';

export function failure(id: unknown, code: number, message: string): Reply {
  return { jsonrpc: '2.0', id, error: { code, message } };
}

/** The reply to one message; null for a notification. */
export async function replyTo(
  message: unknown,
  registration: Registration,
  surroundings: CallSurroundings,
): Promise<Reply | null> {
  const { id, method, params } = fields(message);
  if (id === undefined) return null;
  const result = (value: unknown): Reply => ({ jsonrpc: '2.0', id, result: value });
  const { tools, info } = registration;
  const given = fields(params);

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
      if (!tool) return failure(id, -32602, `Unbekanntes Werkzeug: ${nameOf(given.name)}`);
      return result(await callTool(tool, given, registration, surroundings));
    }
    default:
      return failure(id, -32601, `Methode nicht unterstützt: ${nameOf(method)}`);
  }
}

/** Runs one tool. Whatever it throws is a result that the agent can read. */
async function callTool(
  tool: McpToolDef,
  params: Record<string, unknown>,
  { info, ended }: Registration,
  { redact, gone }: CallSurroundings,
): Promise<unknown> {
  const mask = (text: string) => (redact ? redact(text, info.userId ?? null) : text);
  const masked = (value: unknown) => (redact ? redactValue(value, mask) : value);

  const call = new AbortController();
  const abort = () => call.abort();
  const ends = [ended.signal, gone];
  for (const end of ends) end.addEventListener('abort', abort);
  if (ends.some((end) => end.aborted)) abort();

  try {
    const asked = fields(params.arguments);
    const args = fields(masked(asked));
    const toolUseId = fields(params._meta)['claudecode/toolUseId'];
    const answer = await tool.handler(args, {
      ...(typeof toolUseId === 'string' && { toolUseId }),
      signal: call.signal,
    });
    const asAsked = tool.name === APPROVAL_TOOL ? permittedAsAsked(asked, args, answer) : null;
    if (asAsked !== null) return textResult(asAsked);
    return masked(typeof answer === 'string' ? textResult(answer) : answer);
  } catch (error) {
    return {
      ...textResult(mask(`Fehler: ${errorText(error)}`)),
      isError: true,
    };
  } finally {
    for (const end of ends) end.removeEventListener('abort', abort);
  }
}

function nameOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function textResult(text: string) {
  return { content: [{ type: 'text', text }] };
}
