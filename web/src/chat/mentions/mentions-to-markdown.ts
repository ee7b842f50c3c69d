import {
  type MentionPerson,
  mentionTokens,
  normalizeMentions,
  OWNER_MENTION_ID,
  plainMentions,
} from '@norv/shared/messages/mentions';
import { allMentionsToMarkdown } from '../../widgets/records/rounds.tsx';
import { linkedPart } from './linked-part.ts';

/**
 * Turns the mentions in an agent's message into Markdown links: to the agent's page, or to "#/owner" for people. If
 * there are too many for that, all of them stay plain names.
 */
export function mentionsToMarkdown(
  text: string,
  agents: readonly MentionPerson[],
  ownerName: string | null = null,
  humans: readonly MentionPerson[] = [],
): string {
  if (!text.includes('@')) return text;
  const people = humans.length > 0 || !ownerName ? humans : [{ id: OWNER_MENTION_ID, name: ownerName }];
  const { linked, rest } = linkedPart(normalizeMentions(text, [...agents, ...people]));
  if (rest) return plainMentions(linked) + rest;
  let markdown = '';
  let end = 0;
  for (const { id, name, index, length } of mentionTokens(linked)) {
    markdown += allMentionsToMarkdown(linked.slice(end, index));
    const human = id === OWNER_MENTION_ID ? (ownerName ?? name) : nameOf(humans, id);
    const agent = nameOf(agents, id);
    if (human !== undefined) markdown += link(human, '#/owner');
    else if (agent !== undefined) markdown += link(agent, `#/agents/${id}`);
    else markdown += `@${escapeMarkdown(name)}`;
    end = index + length;
  }
  return markdown + allMentionsToMarkdown(linked.slice(end));
}

function nameOf(people: readonly MentionPerson[], id: string): string | undefined {
  return people.find((person) => person.id === id)?.name;
}

function link(name: string, address: string): string {
  return `[@${escapeMarkdown(name)}](${address})`;
}

/** Escapes Markdown characters, which people may use in names. */
function escapeMarkdown(name: string): string {
  return name.replace(/[!-/:-@[-`{-~]/g, '\\$&');
}
