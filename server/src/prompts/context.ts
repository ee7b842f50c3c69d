/** What the data folder gives every run's system prompt, and how a session notices that the prompt changed. */

import { createHash } from 'node:crypto';
import type { McpToolDef } from '../mcp/tool.ts';

/** The texts come without HTML comments; a missing file is the empty text. */
export interface PromptContext {
  /** `NORV.md`: the instructions for all agents. */
  norvInstructions: string;
  /** `MEMORY.md` of the data folder: the shared memory of the workforce. */
  norvMemory: string;
  /** The agent's own `MEMORY.md`. */
  memory: string;
  /** The memory of the person the agent talks with; empty in rounds. */
  personMemory?: string;
  /** The memory of the round; only in its runs. */
  groupMemory?: string;
  /** The person's name; null when not given yet, and in rounds. */
  owner?: string | null;
  /** In a round in place of `owner`: "Anna, Ben und Cem". */
  roundPeople?: string;
}

export const EMPTY_CONTEXT: PromptContext = { norvInstructions: '', norvMemory: '', memory: '' };

/** The knowledge section with a blank line before it; the empty text when nothing is known. */
export function knowledgeText(context: PromptContext): string {
  const parts: [heading: string, text: string | undefined][] = [
    ['Anweisungen für alle (NORV.md):', context.norvInstructions],
    ['Gemeinsames Wissen (gilt für alle):', context.norvMemory],
    [`Was Norvd über ${context.owner || 'den Nutzer'} weiß:`, context.personMemory],
    ['Was in dieser Runde festgehalten wurde (gilt für alle in der Runde):', context.groupMemory],
    ['Dein Gedächtnis:', context.memory],
  ];
  return parts
    .filter(([, text]) => text)
    .map(([heading, text]) => `\n\n${heading}\n${text}`)
    .join('');
}

/** What an incognito agent gets of a context: the instructions for all agents, and nothing remembered. */
export function incognitoContext(context: PromptContext): PromptContext {
  return { ...EMPTY_CONTEXT, norvInstructions: context.norvInstructions };
}

/** The fingerprint that is kept beside a session, to notice that its instructions have changed since. */
export function systemHash(system: string): string {
  return fingerprint(system);
}

/** The fingerprint of a tool list: order, names, descriptions and schemas count. */
export function toolHash(tools: readonly Pick<McpToolDef, 'name' | 'description' | 'inputSchema'>[]): string {
  return fingerprint(JSON.stringify(tools.map((tool) => [tool.name, tool.description, tool.inputSchema])));
}

/** The input of a resumed session whose instructions have changed: a harness keeps those it began with. */
export function withUpdate(prompt: string, system: string): string {
  return `<norv_update>
Deine Anweisungen haben sich seit Beginn dieses Gesprächs geändert (z. B. Stellenbeschreibung oder Gedächtnis). Ab jetzt gilt ausschließlich diese Fassung — sie ersetzt die bisherige Systemanweisung:

${system}
</norv_update>

${prompt}`;
}

function fingerprint(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 16);
}
