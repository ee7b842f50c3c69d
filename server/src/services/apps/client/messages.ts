/** Checks the messages of a tool server. Nothing that a server sends is trusted to have the promised shape. */
import { type Fields, fields, isRecord, parseJson } from '@norv/shared/json';
import { depthWithin } from '#base/child-run/shape.ts';
import type { McpContent, McpResult } from '#base/mcp/tool.ts';
import { scrubHead } from '../access-values.ts';
import { McpError } from './errors.ts';
import type { McpTool } from './types.ts';

export const PROTOCOL = '2025-06-18';

/** Masking and serialising are recursive, and would overflow the stack on a value that is nested much deeper. */
const MAX_DEPTH = 100;

/** Whether a message answers a request. A server's own requests also have ids, which count from 1 like ours. */
export function isResponse(message: unknown): message is Fields {
  return isRecord(message) && ('result' in message || 'error' in message);
}

/** The `result` of a JSON-RPC response. Throws its `error`, scrubbed of the `known` access values. */
export function readResponse(response: unknown, known: readonly string[]): unknown {
  if (!isRecord(response)) throw new McpError('Ungültige Antwort des Servers');
  if (response.error === undefined || response.error === null) return response.result;
  const { message, code } = fields(response.error);
  throw new McpError(
    scrubHead(asString(message) ?? '', known) || 'Fehler des Servers',
    typeof code === 'number' ? code : undefined,
  );
}

/** The tools of one page of a listing. Entries without a name and fields of the wrong type are dropped. */
export function readTools(tools: unknown): McpTool[] {
  if (!Array.isArray(tools)) return [];
  return tools.filter(isRecord).flatMap((tool) => {
    const name = asString(tool.name);
    if (!name) return [];
    return {
      ...tool,
      name,
      title: asString(tool.title),
      description: asString(tool.description),
      inputSchema:
        isRecord(tool.inputSchema) && depthWithin(tool.inputSchema, MAX_DEPTH) ? tool.inputSchema : undefined,
      annotations: isRecord(tool.annotations) ? readAnnotations(tool.annotations) : undefined,
    };
  });
}

/** The outcome of a tool call. Blocks without a `type` and values that are nested too deeply are dropped. */
export function readCallResult(result: unknown): McpResult {
  const { content, isError, structuredContent } = fields(result);
  const blocks = Array.isArray(content) ? content.filter(isContentBlock) : [];
  return {
    content: blocks,
    isError: Boolean(isError) || isErrorOfService(blocks),
    ...(structuredContent !== undefined &&
      depthWithin(structuredContent, MAX_DEPTH) && { structuredContent }),
  };
}

/** A field that says which record an answer is about, such as "id", "deploymentId" or "file_name". */
const IDENTIFYING = /(?:^|_)(?:id|name)$|(?:Id|ID|Name)$/;

/**
 * Whether the only block is the error with which a service has refused the server's request. Some servers, such as
 * Notion's, pass it on like data. An object with an id or a name is data, for example a deployment that has failed.
 */
function isErrorOfService([block, ...others]: readonly McpContent[]): boolean {
  const text = others.length === 0 ? block?.text : null;
  const answer = fields(typeof text === 'string' ? parseJson(text) : null);
  const { id, name, object, status } = answer;
  // The errors of Notion name their request.
  if (object === 'error') return (id ?? name) === undefined;
  return status === 'error' && !Object.keys(answer).some((key) => IDENTIFYING.test(key));
}

export function readAnnotations(annotations: Fields): McpTool['annotations'] {
  return {
    ...annotations,
    title: asString(annotations.title),
    readOnlyHint: asBoolean(annotations.readOnlyHint),
    destructiveHint: asBoolean(annotations.destructiveHint),
    idempotentHint: asBoolean(annotations.idempotentHint),
    openWorldHint: asBoolean(annotations.openWorldHint),
  };
}

function isContentBlock(block: unknown): block is McpContent {
  return isRecord(block) && typeof block.type === 'string' && depthWithin(block, MAX_DEPTH);
}

function asString(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function asBoolean(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}
