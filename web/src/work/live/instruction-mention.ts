import type { TeamMember } from './team.ts';

/** The mentioned agent and the remaining text, or the first word when it names no agent that works on the page. */
export type InstructionMention = { agentId: string; text: string } | { unknownName: string };

/** Reads an instruction such as "@Zähler Spalte Kosten ergänzen". Returns null when it doesn't start with "@". */
export function parseInstructionMention(
  text: string,
  members: readonly TeamMember[],
): InstructionMention | null {
  if (!text.startsWith('@')) return null;
  const rest = text.slice(1);
  // The longest name first, so that "Zähler Nord" isn't taken for "Zähler".
  const byLength = [...members].sort((a, b) => b.agent.name.length - a.agent.name.length);
  for (const { agentId, agent } of byLength) {
    const { length } = agent.name;
    const isNamed = rest.slice(0, length).toLowerCase() === agent.name.toLowerCase();
    if (isNamed && /^(\s|$)/.test(rest.slice(length))) return { agentId, text: rest.slice(length).trim() };
  }
  return { unknownName: rest.split(/\s/, 1)[0] || '@' };
}
