/**
 * The browser for harnesses that have no approval tool (Codex and Grok). The daemon itself talks to the browser's tool
 * server in the container and offers its tools again, so that every call passes the approval check first.
 */

import { isRecord } from '@norv/shared/json';
import { type McpEndpoint, WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { BROWSER_HIDDEN_TOOLS, BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { type ClientTarget, McpClient, type McpTool } from '#services/apps/client/index.ts';
import type { CheckResult } from '#services/tasks/types.ts';

type Checker = (tool: string, input: unknown, signal: AbortSignal) => Promise<CheckResult>;

/** The time limit of a request to the tool server. A call's wait for a card or for the screen does not count. */
const REQUEST_MS = 120_000;
const INSTRUCTIONS = 'Dein Chromium-Browser (Playwright). Aktionen mit Wirkung prüft Norvd.';

/**
 * Starts the tool server and registers its tools as the server `browser`. Rejects if the server does not list its
 * tools. `signOut` aborts the waiting calls and ends the server.
 */
export async function browserProxy(
  endpoint: Pick<McpEndpoint, 'register'>,
  target: ClientTarget,
  check: Checker,
  userId: string | null,
): Promise<{ token: string; signOut(): void }> {
  const client = new McpClient(target, REQUEST_MS);
  const listed = await client.tools().catch(async (error) => {
    await client.close();
    throw error;
  });
  const tools = listed
    .filter(({ name }) => !BROWSER_HIDDEN_TOOLS.includes(name))
    .map((tool) => checkedTool(client, tool, check));
  const info = { name: 'browser', instructions: INSTRUCTIONS, progress: WAITS_FOR_PEOPLE, userId };
  const registration = endpoint.register(tools, info);
  return {
    token: registration.token,
    signOut() {
      registration.signOut();
      void client.close();
    },
  };
}

function checkedTool(client: McpClient, tool: McpTool, check: Checker): McpToolDef {
  const { name, title, description, inputSchema } = tool;
  return {
    name,
    description: description || title || name,
    inputSchema: inputSchema ?? { type: 'object', properties: {} },
    async handler(args, { signal }) {
      const verdict = await check(BROWSER_PREFIX + name, args, signal);
      if (verdict.behavior !== 'allow') {
        return { content: [{ type: 'text', text: verdict.message || 'Abgelehnt.' }], isError: true };
      }
      const input = verdict.updatedInput ?? args;
      if (!isRecord(input)) throw new Error('Die freigegebene Eingabe ist kein Objekt.');
      return client.invoke(name, input, signal);
    },
  };
}
