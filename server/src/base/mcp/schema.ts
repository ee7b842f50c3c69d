import type { McpToolDef } from './tool.ts';

/** A tool's name, description and input schema: the part that the model reads. */
export type ToolText = Omit<McpToolDef, 'handler'>;

/** The JSON Schema of an object. All properties are required unless `required` lists some. */
export function schema(
  properties: Record<string, object>,
  required: string[] = Object.keys(properties),
): ToolText['inputSchema'] {
  return { type: 'object', properties, required };
}

export function text(description: string): object {
  return { type: 'string', description };
}

/** The JSON Schema of an enumeration. Duplicates are removed, because a schema with duplicate values is invalid. */
export function oneOf(values: readonly string[], description: string): object {
  return { type: 'string', enum: [...new Set(values)], description };
}
