import type { McpToolDef } from './tool.ts';

/** A tool's name, description and input schema: the part that the model reads. */
export type ToolText = Omit<McpToolDef, 'handler'>;

/** All are required unless some are named. */
export function schema(
  properties: Record<string, object>,
  required: string[] = Object.keys(properties),
): ToolText['inputSchema'] {
  return { type: 'object', properties, required };
}

export function text(description: string): object {
  return { type: 'string', description };
}

/** No value twice: a schema with doubled ones is refused. */
export function oneOf(values: readonly string[], description: string): object {
  return { type: 'string', enum: [...new Set(values)], description };
}
