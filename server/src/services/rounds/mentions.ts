/**
 * Finds the agents and people that a text in a round addresses. Mentions are tokens with an id
 * (`@norv/shared/messages/mentions`); typed names count when only one participant has that name.
 */

import {
  allIndex,
  type MentionPerson,
  mentionedIds,
  mentionTokens,
  normalizeMentions,
  OWNER_MENTION_ID,
  plainMentions,
} from '@norv/shared/messages/mentions';
import { escapeRegExp } from '@norv/shared/text';
import { asText, normalizedName } from '#services/text.ts';

/** An agent of a round, with the name under which it can be mentioned. */
export interface RoundAgent {
  agentId: string;
  name: string;
  muted: boolean;
}

/**
 * Returns the agents that a text mentions, in order and without duplicates or the author. "@alle" means all agents
 * that are not muted; a muted agent must be mentioned by name.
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

/**
 * Returns the ids of the people whom a text mentions. For the round's owner, this may be an older id; `humanIds`
 * replaces it.
 */
export function mentionedHumans(
  text: string,
  people: readonly MentionPerson[],
  agents: readonly RoundAgent[],
): string[] {
  const ids = new Set([OWNER_MENTION_ID, ...people.map(({ id }) => id)]);
  return mentionedIds(text, [...asPeople(agents), ...people]).filter((id) => ids.has(id));
}

/**
 * Returns the people who are asked a question by name, with or without "@". A name that the text also mentions with an
 * id is left out, because the id has decided who is meant. If several people have the name, returns the one who comes
 * first in `writers`, the ids of those who wrote in the round, newest first, or all of them if none has written.
 */
export function askedHumans(
  text: string,
  people: readonly MentionPerson[],
  writers: () => readonly string[],
): string[] {
  const tokens = mentionTokens(text);
  const decided = new Set(
    [...tokens, ...people.filter(({ id }) => tokens.some((token) => token.id === id))].map(({ name }) =>
      normalizedName(name),
    ),
  );
  const questions = questionsIn(text).map(plainMentions);
  const first = people.find(({ name }) => {
    if (decided.has(normalizedName(name))) return false;
    const pattern = new RegExp(`(?<!\\p{L})${escapeRegExp(name)}(?!\\p{L})`, 'iu');
    return questions.some((question) => pattern.test(question));
  });
  if (!first) return [];
  const namesakes = people
    .filter(({ name }) => normalizedName(name) === normalizedName(first.name))
    .map(({ id }) => id);
  const newest = namesakes.length > 1 && writers().find((writer) => namesakes.includes(writer));
  return newest ? [newest] : namesakes;
}

/** Returns those of the ids that a question mentions. All mentions in the text must be tokens. */
export function mentionedInQuestions(text: string, ids: readonly string[]): string[] {
  const asked = questionsIn(text).flatMap((question) => mentionTokens(question).map(({ id }) => id));
  return ids.filter((id) => asked.includes(id));
}

/**
 * Returns the sentences that end with a question mark. A full stop ends no sentence in a mentioned name, a date such as
 * "19. Januar" or an abbreviation such as "z. B.".
 */
function questionsIn(text: string): string[] {
  return text
    .split(/(?<=[!?]|(?<!\d|\b(?:\p{L}|ca|Nr))\.)\s+(?![^[\]\n]{0,60}\]\()/u)
    .filter((sentence) => sentence.trimEnd().endsWith('?'));
}

/** Converts a tool argument for display on a card: mentions become names without ids. */
export function readableText(value: unknown): string {
  return plainMentions(asText(value));
}

function asPeople(agents: readonly RoundAgent[]): MentionPerson[] {
  return agents.map(({ agentId, name }) => ({ id: agentId, name }));
}
