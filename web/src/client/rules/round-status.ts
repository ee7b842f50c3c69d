/*
 * Maps a round's status to a short German text and a tone. A chat without a round, or with any
 * status not handled here, gives null.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import { byId } from '../lookup.ts';
import { waitingForText } from './rounds.ts';

export interface RoundStatus {
  text: string;
  tone: 'working' | 'waiting';
}

/** The status of a round in a short text, or null while it rests. */
export function roundStatus(
  chat: Chat,
  agents: readonly Agent[],
  userId: string = OWNER_ID,
): RoundStatus | null {
  switch (chat.group?.status) {
    case 'running': {
      const { speaker } = chat.group;
      if (!speaker) return { text: 'läuft…', tone: 'working' };
      // An agent missing from the list is shown as "Jemand".
      return { text: `${byId(agents, speaker)?.name ?? 'Jemand'} schreibt…`, tone: 'working' };
    }
    case 'waiting':
      // No messages are passed, so without `waitingFor` the text depends only on the number of
      // people.
      return { text: `wartet auf ${waitingForText(chat, userId)}`, tone: 'waiting' };
    case 'paused':
      return { text: 'pausiert', tone: 'waiting' };
    default:
      return null;
  }
}
