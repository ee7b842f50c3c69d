/** The tool through which the Claude command line asks whether it may run a call that is not pre-approved. */

import { APPROVAL_TOOL } from '#base/mcp/redact.ts';
import { schema, type ToolText } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { asText } from '#services/text.ts';

export const REQUEST_APPROVAL_TEXT: ToolText = {
  name: APPROVAL_TOOL,
  description: 'Intern (Freigabe-Engine von Norvd). Nicht selbst aufrufen.',
  inputSchema: schema(
    { tool_name: { type: 'string' }, input: { type: 'object' }, tool_use_id: { type: 'string' } },
    ['tool_name'],
  ),
};

/** Longer than the name of any tool, together with that of its server. A card and the log would repeat the name. */
const TOOL_NAME_MAX = 500;

type Decision = { behavior: 'allow'; updatedInput: unknown } | { behavior: 'deny'; message: string };

/** Creates the tool. `check` decides on a call and may wait for a person. */
export function approvalTool(
  check: (tool: string, input: unknown, signal: AbortSignal) => Promise<Decision>,
): McpToolDef {
  return {
    ...REQUEST_APPROVAL_TEXT,
    handler: async ({ tool_name, input }, { signal }) => {
      const tool = asText(tool_name);
      const decision: Decision =
        tool.length > TOOL_NAME_MAX
          ? { behavior: 'deny', message: 'Nicht erlaubt: So ein Werkzeug gibt es nicht.' }
          : await check(tool, input ?? {}, signal);
      // The harness accepts only these two formats.
      return JSON.stringify(
        decision.behavior === 'allow'
          ? { behavior: 'allow', updatedInput: decision.updatedInput }
          : { behavior: 'deny', message: decision.message },
      );
    },
  };
}
