import type { Artifact } from '@norv/shared/records/artifact';
import { peopleOf } from '#db/store/deciders.ts';
import type { Engine } from '#engine/index.ts';
import { type NoticeOptions, tellPeople } from '../announce.ts';

/**
 * Tells the people of a page what failed or was lost there. The page of a round can be live again after the round was
 * deleted. Each of its people then reads the news in their conversation with the CEO.
 */
export function tellPagePeople(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  { chatId }: Pick<Artifact, 'chatId'>,
  text: string,
  options?: NoticeOptions,
): void {
  const { store } = engine;
  const chats = store.chatDeleted(chatId)
    ? peopleOf(store, chatId).flatMap((person) => store.norvChat(null, person)?.id ?? [])
    : [chatId];
  for (const id of chats) tellPeople(engine, id, text, options);
}
