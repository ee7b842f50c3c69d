import { withoutMcpPrefix } from './texts.ts';

const TOOL_TEXTS: Partial<Record<string, string>> = {
  create_task: 'legt einen Auftrag an',
  artifact: 'stellt etwas in den Chat',
  recall: 'erinnert sich',
};

/** Describes the use of a tool in a few German words. */
export function toolText(tool: string): string {
  const name = withoutMcpPrefix(tool);
  return TOOL_TEXTS[name] ?? name.replaceAll('_', ' ');
}
