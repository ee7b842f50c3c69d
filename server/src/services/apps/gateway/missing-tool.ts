import { errorText } from '@norv/shared/errors';
import type { McpResult } from '#base/mcp/tool.ts';
import type { Apps } from '../index.ts';
import { errorOf } from '../tools/key-check.ts';
import { syncCatalog } from '../tools/listing.ts';
import type { VisibleTool } from './visibility.ts';

/** The words with which servers refuse a tool that they don't have. The name of the tool stands beside them. */
const UNKNOWN_TOOL = /unknown tool|no such tool|\btool\b.{0,200}\b(?:not found|unknown|not exist)/i;

/**
 * Lists a connection's tools anew if a call has failed because its server has renamed or dropped the tool, and says so
 * in the result. Returns any other result unchanged.
 */
export async function withNewListing(apps: Apps, tool: VisibleTool, result: McpResult): Promise<McpResult> {
  const { connectionId, connectionName: app, name } = tool;
  const failure = errorOf(result);
  if (!failure.includes(name) || !UNKNOWN_TOOL.test(failure)) return result;
  try {
    const listed = await apps.pool.listAgain(connectionId);
    // A server that lists nothing has a fault, and its tools would stay away until a person tests the connection.
    if (listed.length === 0 || listed.some((known) => known.name === name)) return result;
    syncCatalog(apps, connectionId, listed);
  } catch (error) {
    console.warn('[norvd] Werkzeuge neu auflisten', tool.slug, apps.scrub(connectionId, errorText(error)));
    return result;
  }
  const text = `Dieses Werkzeug gibt es bei ${app} nicht mehr. Norvd hat die Werkzeuge neu geladen; im nächsten Lauf hast du die neuen. Fehlt dir dann noch eines, gibt der Nutzer es unter Werkzeuge → Apps → ${app} frei.`;
  return { ...result, content: [...result.content, { type: 'text', text }] };
}
