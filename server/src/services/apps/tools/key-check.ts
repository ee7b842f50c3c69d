/**
 * Finds out whether an app accepts the stored key. Many servers, above all local ones, connect and list their tools
 * with any key, and refuse it only when a tool is called.
 */
import { fields } from '@norv/shared/json';
import type { McpResult } from '#base/mcp/tool.ts';
import { McpError } from '../client/errors.ts';
import type { McpTool } from '../client/index.ts';
import type { Apps } from '../index.ts';
import { toolRows } from './rows.ts';

const TRY_MS = 15_000;
/** The tools that most likely ask the service itself, and not only the local server. */
const ABOUT_ACCOUNT = /user|account|who-?am-?i|self|workspace/i;
/** Words with which servers refuse a key. Most servers have no error code for this. */
const REFUSED_KEY =
  /\b401\b|unauthori[sz]ed|unauthenticated|not authenticated|bad credentials|(authentication|authori[sz]ation) fail|invalid[\W_].{0,20}(key|token|credentials)|(key|token|credentials)[\W_].{0,20}invalid/i;
const SEARCHED_MAX = 2000;

/** Why a call has failed, if the app refuses the key. Returns null for any other result or error. */
export function keyRefusal(outcome: McpResult | McpError): string | null {
  const text = outcome instanceof McpError ? outcome.message : errorOf(outcome);
  const isRefused = outcome instanceof McpError && outcome.code === 401;
  return isRefused || REFUSED_KEY.test(text) ? `Der Schlüssel wird nicht angenommen: ${text}` : null;
}

/** The beginning of the text with which a call has failed; empty if it has not. */
export function errorOf({ isError, content }: McpResult): string {
  if (!isError) return '';
  const texts = content.flatMap((block) => (block.type === 'text' ? String(block.text) : []));
  return texts.join('\n').slice(0, SEARCHED_MAX);
}

/**
 * Calls a tool that only reads and needs no input. Returns why the app refuses the key, or null if nothing shows that
 * it does.
 */
export async function tryKey(
  apps: Apps,
  connectionId: string,
  listed: readonly McpTool[],
): Promise<string | null> {
  if (!apps.connection(connectionId).secrets.some(({ secretId }) => secretId)) return null;
  const readable = new Set(
    toolRows(apps.store.db, connectionId)
      .filter(({ status, risk, effect }) => status === 'active' && risk === 'read' && effect === 'read')
      .map(({ name }) => name),
  );
  const tools = listed.filter(({ name, inputSchema }) => {
    const { required } = fields(inputSchema);
    return readable.has(name) && !(Array.isArray(required) && required.length > 0);
  });
  const tool = tools.find(({ name }) => ABOUT_ACCOUNT.test(name)) ?? tools[0];
  if (!tool) return null;
  try {
    return keyRefusal(await apps.pool.tryTool(connectionId, tool.name, TRY_MS));
  } catch (error) {
    // Other failures come from the tool itself, and say nothing about the key.
    return error instanceof McpError ? keyRefusal(error) : null;
  }
}
