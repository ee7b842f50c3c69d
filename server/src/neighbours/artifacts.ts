import type { McpToolDef } from '#base/mcp/tool.ts';

/** The tool `artifact_kit`, with which agents look up how to build a page. */
export function kitTool(): McpToolDef[] {
  return [];
}

/** The rules for good pages in both system prompts. */
export const ARTIFACT_DESIGN_GUIDE = '';

/** The largest page that is served with the kit. */
export const KIT_MAX_SOURCE_BYTES = 4_000_000;

/** Puts style and script of the kit into a page that uses it. */
export function renderWithKit(page: string, _options?: { norvCss?: boolean }): string {
  return page;
}
