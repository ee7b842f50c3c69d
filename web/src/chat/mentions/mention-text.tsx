/*
 * Shows a message as plain text in which its mentions become buttons. The known people turn the
 * text into tokens, linkedPart splits off a rest that gets no chips, and a loop alternates the
 * text between tokens with chips.
 */
import { type MentionPerson, normalizeMentions } from '@norv/shared/messages/mentions';
import type { ReactNode } from 'react';
import { navigate } from '../../client/router.ts';
import { findMentions, linkedPart } from './linked-part.ts';

export interface MentionTextProps {
  text: string;
  agents: readonly MentionPerson[];
  humans: readonly MentionPerson[];
}

/** A person's message in a round: plain text with chips for the mentions. */
export function MentionText({ text, agents, humans }: MentionTextProps): ReactNode {
  if (!text.includes('@')) return text;
  const { linked, rest } = linkedPart(normalizeMentions(text, [...agents, ...humans]));
  const parts: ReactNode[] = [];
  let end = 0;
  for (const { index, length, name, id } of findMentions(linked)) {
    // Skips a mention that begins inside the one before it, so no characters appear twice.
    if (index < end) continue;
    const agent = agents.find((one) => one.id === id);
    // The id decides, so a renamed person appears under the current name. The name in the text
    // serves only when the id is unknown.
    const current = agent?.name ?? humans.find((one) => one.id === id)?.name ?? name;
    parts.push(linked.slice(end, index), <Chip key={index} name={current} agentId={agent?.id} />);
    end = index + length;
  }
  return [...parts, linked.slice(end) + rest];
}

function Chip({ name, agentId }: { name: string; agentId: string | undefined }) {
  return (
    <button
      type="button"
      disabled={!agentId}
      onClick={() => navigate({ section: 'agents', id: agentId })}
      className="inline rounded-small bg-text/8 box-decoration-clone px-1 text-left font-medium wrap-anywhere enabled:hover:bg-text/14"
    >
      @{name}
    </button>
  );
}
