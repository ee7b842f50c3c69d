/** The form of a built-in tool, and helpers for its input schema and for the provider's answers. */
import { type Fields, fields } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import type { McpTool } from '../client/types.ts';
import type { ToolContext } from './request.ts';

export interface BuiltinTool extends McpTool {
  /** Resolves with a text or a JSON value. A `ToolError` reaches the agent as a failed result. */
  run(args: Fields, context: ToolContext): Promise<unknown>;
}

/** The most characters of a mail or file that an agent gets. */
export const MAX_TEXT = 60_000;

export const READS = { readOnlyHint: true };
export const WRITES = { readOnlyHint: false, destructiveHint: false };

/** Builds an input schema. The `required` list only informs the agent; each tool checks its arguments itself. */
export function objectSchema(properties: Record<string, object>, required?: string[]): Fields {
  return { type: 'object', properties, ...(required && { required }) };
}

export function field(type: 'string' | 'number' | 'boolean', description?: string): object {
  return { type, ...(description && { description }) };
}

export function textListField(description?: string): object {
  return { type: 'array', items: { type: 'string' }, ...(description && { description }) };
}

/** The objects of a list in a provider's answer, which leaves empty lists out. */
export function records(value: unknown): Fields[] {
  return Array.isArray(value) ? value.map(fields) : [];
}

/** Cuts a long text and says how much is missing. */
export function shorten(text: string, max = MAX_TEXT): string {
  if (text.length <= max) return text;
  const head = cut(text, max);
  return `${head}\n… (gekürzt, ${text.length - head.length} Zeichen mehr)`;
}
