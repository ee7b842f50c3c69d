import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { RecentMessage } from '#db/store/messages.ts';
import type { Engine } from '#engine/index.ts';
import { agentLabel, userLabel } from '#services/people/profile.ts';

/** The name before a message in a transcript: the agent's, the person's, or "Norvd" for a notice. */
export function speakerLabel(
  { store }: Pick<Engine, 'store'>,
  message: Message | RecentMessage,
  chat: Chat | null,
): string {
  if (message.author === 'agent') return agentLabel(store, message.agentId);
  if (message.author === 'system') return 'Norvd';
  return userLabel(store, message.userId ?? chat?.userId ?? null);
}
