import { fitsMention, mentionOf } from '@norv/shared/messages/mentions';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isDirectMessage } from '../../client/rules/chats.ts';
import { namedGroupPeople, personOf } from '../../client/rules/rounds.ts';

/** One entry of the menu that "@" opens. */
export interface MentionSuggestion {
  key: string;
  label: string;
  hint: string;
  /** The text that replaces the typed mention. */
  insert: string;
  agent?: Agent;
  person?: boolean;
  /** Shown only to say that the person doesn't read the round. Such entries come last. */
  isOutside?: boolean;
}

/**
 * The characters after an "@" that ends the given text, which is the text before the cursor. Undefined when it ends
 * with no mention.
 */
export function mentionQuery(before: string): string | undefined {
  return /(?:^|\s)@([\p{L}\p{N}_-]*)$/u.exec(before)?.[1]?.toLowerCase();
}

/**
 * The members of a round that match the query, and then people of the team (`everybody`) who are not in the round and
 * so can't be mentioned.
 */
export function mentionSuggestions(
  chat: Chat,
  agents: readonly Agent[],
  myId: string,
  query: string,
  everybody: readonly { id: string; name: string | null }[] = [],
): MentionSuggestion[] {
  const people = namedGroupPeople(chat);
  const named = [...agents, ...people];
  const insertOf = (one: { id: string; name: string }) => {
    const shared = named.filter(({ name }) => name.toLowerCase() === one.name.toLowerCase()).length > 1;
    return shared && fitsMention(one.name) ? `${mentionOf(one)} ` : `@${one.name} `;
  };
  const all: MentionSuggestion[] = [
    ...agents.map((agent) => ({
      key: agent.id,
      label: agent.name,
      hint: agent.id === chat.group?.leadId ? 'Leitung' : agent.role,
      insert: insertOf(agent),
      agent,
    })),
    ...people
      .filter(({ id, name }) => id !== myId && fitsMention(name))
      .map((person) => ({
        key: person.id,
        label: person.name,
        hint: 'Mensch',
        insert: insertOf(person),
        person: true,
      })),
    { key: '__all', label: '@alle', hint: 'alle nacheinander', insert: '@alle ' },
    // Without a letter, the list would name the whole team.
    ...(query === '' || isDirectMessage(chat) ? [] : everybody).flatMap(({ id, name }) =>
      !name || id === myId || personOf(chat, id)
        ? []
        : { key: id, label: name, hint: 'nicht in dieser Runde', insert: '', person: true, isOutside: true },
    ),
  ];
  return all.filter(({ label }) => label.replace(/^@/, '').toLowerCase().startsWith(query));
}

/** The element id of a suggestion in the list. */
export function optionId(listId: string, index: number): string {
  return `${listId}-${index}`;
}
