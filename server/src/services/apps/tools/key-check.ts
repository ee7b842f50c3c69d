/**
 * Finds out whether an app accepts the stored key. Many servers, above all local ones, connect and list their tools with
 * any key, and refuse it only when a tool is called.
 */
import { fields } from '@norv/shared/json';
import type { McpResult } from '#base/mcp/tool.ts';
import { McpError } from '../client/errors.ts';
import type { McpTool } from '../client/index.ts';
import type { Apps } from '../index.ts';
import { toolRows } from './rows.ts';

const TRY_MS = 15_000;
/** The servers' own words, because there is no error code for this in a tool's result. */
const REFUSED_KEY =
  /\b401\b|unauthori[sz]ed|unauthenticated|not authenticated|bad credentials|(authentication|authori[sz]ation) failed|invalid\W.{0,20}(key|token|credentials)|(key|token|credentials)\W.{0,20}invalid/i;
const SEARCHED_MAX = 2000;

/** The words with which a tool's result refuses the key; null if it doesn't. */
export function keyRefusal({ isError, content }: McpResult): string | null {
  if (!isError) return null;
  const text = content
    .flatMap((block) => (block.type === 'text' ? String(block.text) : []))
    .join('\n')
    .slice(0, SEARCHED_MAX);
  return REFUSED_KEY.test(text) ? refusedText(text) : null;
}

/** Calls a tool that only reads and needs no input. Returns why the key is refused; null if nothing speaks against it. */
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
  const tool = listed.find(({ name, inputSchema }) => {
    const { required } = fields(inputSchema);
    return readable.has(name) && !(Array.isArray(required) && required.length > 0);
  });
  if (!tool) return null;
  try {
    return keyRefusal(await apps.pool.tryTool(connectionId, tool.name, TRY_MS));
  } catch (error) {
    // Any other failure is the tool's own.
    return error instanceof McpError && error.code === 401 ? refusedText(error.message) : null;
  }
}

function refusedText(words: string): string {
  return `Der Schlüssel wird nicht angenommen: ${words}`;
}
