/** Chooses the tools of a run from the tool table, by the agent's level and the helper's features. */

import { type ComputerUseLevel, SELECTABLE_LEVELS } from './settings.ts';
import { COMPUTER_USE_TOOLS, type ComputerUseTool } from './tool-table.ts';

/** The MCP server of a run that operates a person's own computer. */
export const COMPUTER_USE_MCP = 'computer_use';

/** The tools that work only in apps of the agent's list. */
export const NEEDS_APP_LIST: ReadonlySet<string> = new Set([
  'click',
  'type',
  'key',
  'scroll',
  'drag',
  'ui_action',
  'open_app',
  'automation',
]);

/** The tools that create no input events and therefore never get the arguments `_mode` and `_run`. */
export const NO_BACKGROUND_TOOLS: ReadonlySet<string> = new Set(['shell', 'automation', 'clipboard']);

/** Returns the entry of a tool in the table. Callers must not change it. */
export function computerUseTool(name: string): ComputerUseTool | undefined {
  return COMPUTER_USE_TOOLS.find((tool) => tool.name === name);
}

export function reachesLevel(level: ComputerUseLevel, minLevel: ComputerUseLevel): boolean {
  return SELECTABLE_LEVELS.indexOf(level) >= SELECTABLE_LEVELS.indexOf(minLevel);
}

/**
 * Returns deep copies of the tools that a level allows, with the descriptions for the helper's features. `available`
 * lists the tools that the helper offers; without it, all are returned.
 */
export function toolsForLevel(
  level: ComputerUseLevel,
  { available, features = [] }: { available?: readonly string[]; features?: readonly string[] } = {},
): ComputerUseTool[] {
  return COMPUTER_USE_TOOLS.filter(
    (tool) => reachesLevel(level, tool.minLevel) && (available?.includes(tool.name) ?? true),
  )
    .map((tool) => (features.includes('background') ? backgroundVariant(tool, features) : tool))
    .map((tool): ComputerUseTool => JSON.parse(JSON.stringify(tool)));
}

function backgroundVariant(tool: ComputerUseTool, features: readonly string[]): ComputerUseTool {
  const relaunch = features.includes('relaunch') ? tool.relaunch : undefined;
  const { description } = relaunch ?? tool.background ?? tool;
  const inputSchema = tool.background?.inputSchema ?? tool.inputSchema;
  if (!tool.session || !features.includes('session')) return { ...tool, description, inputSchema };
  return {
    ...tool,
    description: `${description} ${tool.session.note}`,
    inputSchema: { ...inputSchema, properties: { ...inputSchema.properties, ...tool.session.properties } },
  };
}
