/**
 * A scripted model on 127.0.0.1 for the real agent command lines. It serves the two streaming interfaces that they
 * call, `POST /v1/messages` (Claude) and `POST /v1/responses` (Codex), and asks a script for each reply.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { type Fields, fields } from '@norv/shared/json';

export interface ModelRequest {
  path: '/v1/messages' | '/v1/responses';
  /** The token or key that came with the request. */
  credential: string;
  body: Fields;
}

interface ToolCall {
  name: string;
  input: object;
}

export interface ModelReply {
  text?: string;
  /** A tool call after the text. Claude's structured answer is a call of `StructuredOutput`. */
  tool?: ToolCall;
  /** Further tool calls of the same message. */
  moreTools?: ToolCall[];
  /** The pause after each word. */
  wordMs?: number;
  /** Ends the stream after the text with an error event, or by closing the connection. */
  breakOff?: 'error' | 'connection';
  /** Ends a stream for Codex with an error: the conversation is too long, or the prompt was flagged. */
  fail?: keyof typeof STREAM_ERRORS;
  /** Ends the message of Claude's model as one that it refuses to answer. */
  isRefusal?: boolean;
  /** The tokens that the reply reports as its input. A large number makes the command lines summarise. */
  inputTokens?: number;
  /** Answers with this refusal instead of a stream. */
  refuse?: keyof typeof REFUSALS;
}

export type ModelScript = (request: ModelRequest) => ModelReply | Promise<ModelReply>;

const REFUSALS = {
  login: { status: 401, type: 'authentication_error', message: 'OAuth token has been revoked', headers: {} },
  size: {
    status: 413,
    type: 'request_too_large',
    message: 'Request exceeds the maximum size',
    headers: {},
  },
  quota: {
    status: 429,
    type: 'rate_limit_error',
    message: 'Rate limited',
    headers: {
      'anthropic-ratelimit-unified-status': 'rejected',
      'anthropic-ratelimit-unified-representative-claim': 'five_hour',
      'anthropic-ratelimit-unified-reset': '1999999999',
    },
  },
  overload: { status: 529, type: 'overloaded_error', message: 'Overloaded', headers: {} },
  /** The vendor takes no more requests for a moment, although quota is left. */
  throttle: { status: 429, type: 'rate_limit_error', message: 'Rate limited', headers: {} },
  request: { status: 400, type: 'invalid_request_error', message: 'Invalid request', headers: {} },
  image: {
    status: 400,
    type: 'invalid_request_error',
    message: 'The image data you provided does not represent a valid image. Please check your input.',
    headers: {},
  },
  flagged: {
    status: 400,
    type: 'invalid_request_error',
    code: 'invalid_prompt',
    message:
      'Invalid prompt: your prompt was flagged as potentially violating our usage policy. Please try again with a different prompt.',
    headers: {},
  },
};

const STREAM_ERRORS = {
  length: { code: 'context_length_exceeded', message: 'Your input exceeds the context window.' },
  flagged: { code: 'invalid_prompt', message: REFUSALS.flagged.message },
};

function toolCalls({ tool, moreTools = [] }: ModelReply): ToolCall[] {
  return [...(tool ? [tool] : []), ...moreTools];
}

function usageOf({ inputTokens = 1000 }: ModelReply) {
  return { input_tokens: inputTokens, output_tokens: 100 };
}

export async function startModel(script: ModelScript): Promise<{ url: string; close(): void }> {
  const server = createServer(async (request, response) => {
    const path = request.url?.split('?')[0];
    // Codex tries a WebSocket first, and takes this status as the sign to use HTTP.
    if (request.headers.upgrade) return response.writeHead(426).end();
    if (path !== '/v1/messages' && path !== '/v1/responses') return response.writeHead(404).end();
    const body = fields(await json(request).catch(() => null));
    if (response.destroyed) return;
    const credential = String(request.headers['x-api-key'] ?? request.headers.authorization ?? '');
    const reply = await script({ path, credential: credential.replace('Bearer ', ''), body });
    if (reply.refuse) {
      const { status, headers, ...error } = REFUSALS[reply.refuse];
      return sendJson(response, status, { type: 'error', error }, headers);
    }
    return path === '/v1/messages' ? sendMessage(response, body, reply) : sendResponse(response, reply);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    url: `http://127.0.0.1:${fields(server.address()).port}`,
    close: () => server.close().closeAllConnections(),
  };
}

async function sendMessage(response: ServerResponse, { model, stream }: Fields, reply: ModelReply) {
  const { text } = reply;
  const message = { id: `msg_${randomUUID()}`, type: 'message', role: 'assistant', model };
  const calls = toolCalls(reply).map((tool) => ({ type: 'tool_use', id: `toolu_${randomUUID()}`, ...tool }));
  const usage = usageOf(reply);
  const stop_reason = reply.isRefusal ? 'refusal' : calls.length > 0 ? 'tool_use' : 'end_turn';
  const end = { stop_reason, stop_sequence: null };
  if (!stream) {
    const content = [...(text ? [{ type: 'text', text }] : []), ...calls];
    return sendJson(response, 200, { ...message, content, ...end, usage });
  }
  const send = openStream(response);
  send('message_start', { message: { ...message, content: [], usage: { ...usage, output_tokens: 1 } } });
  if (text) {
    send('content_block_start', { index: 0, content_block: { type: 'text', text: '' } });
    const sendWord = (word: string) =>
      send('content_block_delta', { index: 0, delta: { type: 'text_delta', text: word } });
    if (!(await streamWords(response, reply, sendWord))) return;
    send('content_block_stop', { index: 0 });
  }
  for (const [position, call] of calls.entries()) {
    const index = position + (text ? 1 : 0);
    const delta = { type: 'input_json_delta', partial_json: JSON.stringify(call.input) };
    send('content_block_start', { index, content_block: { ...call, input: {} } });
    send('content_block_delta', { index, delta });
    send('content_block_stop', { index });
  }
  send('message_delta', { delta: end, usage });
  send('message_stop', {});
  response.end();
}

async function sendResponse(response: ServerResponse, reply: ModelReply) {
  const { text } = reply;
  const id = `resp_${randomUUID()}`;
  const send = openStream(response);
  send('response.created', { response: { id } });
  if (reply.fail) {
    const error = STREAM_ERRORS[reply.fail];
    send('response.failed', { response: { id, status: 'failed', error } });
    response.end();
    return;
  }
  if (text) {
    const item = { type: 'message', id: `msg_${randomUUID()}`, role: 'assistant' };
    send('response.output_item.added', { item: { ...item, content: [] } });
    const sendWord = (delta: string) => send('response.output_text.delta', { item_id: item.id, delta });
    if (!(await streamWords(response, reply, sendWord))) return;
    send('response.output_item.done', { item: { ...item, content: [{ type: 'output_text', text }] } });
  }
  for (const tool of toolCalls(reply)) {
    const call = { call_id: `call_${randomUUID()}`, name: tool.name, arguments: JSON.stringify(tool.input) };
    send('response.output_item.done', { item: { type: 'function_call', ...call } });
  }
  const { input_tokens, output_tokens } = usageOf(reply);
  const usage = { input_tokens, output_tokens, total_tokens: input_tokens + output_tokens };
  send('response.completed', { response: { id, usage } });
  response.end();
}

/** Sends the text word by word. Returns false if the stream has ended, by the script or because the client left. */
async function streamWords(
  response: ServerResponse,
  { text = '', wordMs = 0, breakOff }: ModelReply,
  sendWord: (word: string) => void,
): Promise<boolean> {
  for (const word of text.split(/(?<=\s)(?=\S)/)) {
    if (response.destroyed) return false;
    sendWord(word);
    await wait(wordMs);
  }
  const error = { type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } };
  if (breakOff === 'error') response.end(`event: error\ndata: ${JSON.stringify(error)}\n\n`);
  if (breakOff === 'connection') response.socket?.end();
  return !breakOff;
}

function openStream(response: ServerResponse): (type: string, event: object) => void {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  return (type, event) => response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...event })}\n\n`);
}

/** The answer is indented, as OpenAI's are: Codex shows them as they come. */
function sendJson(response: ServerResponse, status: number, body: object, headers = {}): void {
  response
    .writeHead(status, { 'content-type': 'application/json', ...headers })
    .end(JSON.stringify(body, null, 2));
}
