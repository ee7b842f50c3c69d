/**
 * Finds the agents and people that a text in a round addresses. Mentions are tokens with an id
 * (`@norv/shared/mentions`); typed names count when only one participant has that name.
 */

import {
  allIndex,
  type MentionPerson,
  mentionedIds,
  mentionTokens,
  normalizeMentions,
  OWNER_MENTION_ID,
  plainMentions,
} from '@norv/shared/mentions';
import { escapeRegExp } from '@norv/shared/text';
import { asText } from '#services/text.ts';

/** An agent of a round, with the name under which it can be mentioned. */
export interface RoundAgent {
  agentId: string;
  name: string;
  muted: boolean;
}

/**
 * The agents that a text mentions, in order and each once, without its author. "@alle" stands for all that are not
 * muted; a muted agent counts only when it is mentioned itself.
 */
export function parseMentions(
  text: string,
  agents: readonly RoundAgent[],
  authorId: string | null = null,
  people: readonly MentionPerson[] = [],
): string[] {
  const normalized = normalizeMentions(text, [...asPeople(agents), ...people]);
  const hits = mentionTokens(normalized)
    .filter(({ id }) => agents.some(({ agentId }) => agentId === id))
    .map(({ id, index }) => ({ index, ids: [id] }));
  const index = allIndex(normalized);
  if (index >= 0) {
    const ids = agents.filter(({ muted }) => !muted).map(({ agentId }) => agentId);
    hits.push({ index, ids });
  }
  const mentioned = hits.sort((a, b) => a.index - b.index).flatMap(({ ids }) => ids);
  return [...new Set(mentioned)].filter((id) => id !== authorId);
}

/** The people whom a text mentions. The older id of the round's owner is returned as it stands. */
export function mentionedHumans(
  text: string,
  people: readonly MentionPerson[],
  agents: readonly RoundAgent[],
): string[] {
  const ids = new Set([OWNER_MENTION_ID, ...people.map(({ id }) => id)]);
  return mentionedIds(text, [...asPeople(agents), ...people]).filter((id) => ids.has(id));
}

/** The first of the people whom a question names, with or without "@"; null when no question does. */
export function askedHuman(text: string, people: readonly MentionPerson[]): string | null {
  const questions = plainMentions(text)
    .split(/(?<=[.!?])\s+/)
    .filter((sentence) => sentence.trimEnd().endsWith('?'));
  const asked = people.find(({ name }) => {
    const pattern = new RegExp(`(?<!\\p{L})${escapeRegExp(name)}(?!\\p{L})`, 'iu');
    return questions.some((question) => pattern.test(question));
  });
  return asked?.id ?? null;
}

/** A tool's argument as people read it on a card: mentions are names without ids. */
export function readableText(value: unknown): string {
  return plainMentions(asText(value));
}

function asPeople(agents: readonly RoundAgent[]): MentionPerson[] {
  return agents.map(({ agentId, name }) => ({ id: agentId, name }));
}
