import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';

export interface RoundMembersPanelProps {
  chat: Chat;
  messages: readonly Message[];
}

/** Who takes part in a round, and how it runs. Where it stands, and from which width, is the chat view's affair. */
export function RoundMembersPanel(_: RoundMembersPanelProps): null {
  return null;
}
