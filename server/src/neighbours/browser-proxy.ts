import type { McpEndpoint } from '#base/mcp/index.ts';
import type { Computers } from '#services/computers/index.ts';
import type { CheckResult } from '#services/tasks/types.ts';
import { missing } from './missing.ts';

/**
 * Offers the browser server of a container on the MCP endpoint, for harnesses without an approval tool. Each call
 * passes `check` first. Rejects when the server cannot be reached.
 */
export async function browserProxy(
  _mcp: McpEndpoint,
  _target: ReturnType<Computers['stdioTarget']>,
  _check: (tool: string, input: unknown, signal: AbortSignal) => Promise<CheckResult>,
  _userId: string | null,
): Promise<{ token: string; signOut(): void }> {
  return missing('Browser für Codex und Grok');
}
