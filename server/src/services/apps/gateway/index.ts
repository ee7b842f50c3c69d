/**
 * The gateway is the only way from an agent to an app. A run gets one tool, named `<slug>__<tool>`, for each tool
 * that its agent sees for its principal (`visibility.ts`).
 *
 * A call looks its tool up, classifies it, plans the files in its URL fields and waits for the run's approval check.
 * Then it looks the tool up again, reads the approved files, calls the server, writes the audit entry and caps the
 * result (`call.ts`). Nothing is sent if an earlier step refuses. Between calls, the gateway keeps only the names that
 * apps have given with their ids, for the titles of cards (`known-names.ts`).
 *
 * Keep in mind:
 * - A connection's check classifies each listed tool once and quarantines the destructive and the newly writing ones
 *   (`services/apps/tools/`).
 * - The table `VISIBLE` in `visibility.ts` decides which tools an agent sees, for runs and for the sources of live
 *   artifacts alike, so a new condition goes only there.
 * - A call looks its tool up before and after the approval, because a right may be withdrawn while the card is open,
 *   and a file in a URL field is sent only with the content that was approved.
 * - `services/apps/requests/` keeps the cards on which agents ask for an app and people sign in again.
 * - `appScene()` in `services/apps/tools/testing.ts` gives a test a connection to a real tool server.
 */

import { fields } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { PlannedFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { Apps } from '../index.ts';
import { callTool, type GatewayRun } from './call.ts';
import { classifyCall } from './classification.ts';
import { gatewayNameOf } from './names.ts';
import { safeSchema, urlFields } from './schema.ts';
import type { UrlFileResolver } from './types.ts';
import { planFiles } from './url-files.ts';
import { gatewayTarget, type Viewer, visibleTools } from './visibility.ts';

/** The instructions of the MCP server `apps`. */
export const APPS_INSTRUCTIONS =
  'Externe Dienste, über Norvd verbunden. Aufrufe mit Wirkung brauchen ggf. die Freigabe des Nutzers; die Zugangsdaten verwaltet Norvd.';

const DESCRIPTION_MAX = 2000;

export function gatewayTools(apps: Apps, run: GatewayRun): McpToolDef[] {
  const tools = new Map<string, McpToolDef>();
  for (const tool of visibleTools(apps, run.context)) {
    const name = gatewayNameOf(tool.slug, tool.name);
    // Offer only the first tool of each name: model APIs refuse duplicate names, and `gatewayTarget` also finds the
    // first one.
    if (tools.has(name)) continue;
    tools.set(name, {
      name,
      description: cut(`[${tool.connectionName}] ${tool.description}`, DESCRIPTION_MAX),
      inputSchema: safeSchema(tool.inputSchema),
      handler: (args, { signal }) => callTool(apps, run, name, args, signal),
    });
  }
  return [...tools.values()];
}

export function classification(
  apps: Apps,
  viewer: Viewer,
  gatewayName: string,
  input: unknown,
): Classification | null {
  const tool = gatewayTarget(apps, viewer, gatewayName);
  return tool && classifyCall(tool, input, input, apps.names.describe(tool, viewer, input));
}

export function plannedFiles(
  apps: Apps,
  viewer: Viewer,
  gatewayName: string,
  input: unknown,
  resolve: UrlFileResolver,
): { files: PlannedFile[] } | { error: string } | null {
  const tool = gatewayTarget(apps, viewer, gatewayName);
  return tool && planFiles(fields(input), urlFields(safeSchema(tool.inputSchema)), resolve);
}
