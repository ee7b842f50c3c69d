import { allMentions, type MentionToken, mentionTokens, plainMentions } from '@norv/shared/messages/mentions';

/**
 * Thousands of links would block the page, and the Markdown view shows a paragraph with more than 130 as source text.
 */
const LINKED_MAX = 100;

type Place = Pick<MentionToken, 'index' | 'length' | 'name'> & { id: string | undefined };

/** Finds all mentions, in the order of the text. */
export function findMentions(text: string): Place[] {
  const all = allMentions(text).map((place) => ({ ...place, name: 'alle', id: undefined }));
  return [...mentionTokens(text), ...all].sort((a, b) => a.index - b.index);
}

/** Splits a text before the first mention that gets no link any more. The rest is for display as it is. */
export function linkedPart(text: string): { linked: string; rest: string } {
  const end = findMentions(text)[LINKED_MAX]?.index ?? text.length;
  return { linked: text.slice(0, end), rest: plainMentions(text.slice(end)) };
}
