/** Requests that a person has made in one chat and that an agent there has handed over to a colleague. */

import { parseTexts } from '@norv/shared/json';
import type { Engine } from '#engine/index.ts';

type StoreEngine = Pick<Engine, 'store'>;

/** The prefix of the setting that stores the chats from which a request came. The id of the request's copy follows. */
const COPY_KEY = 'msg:handoff-copy:';

/** Marks a message as the copy of a request that the person has made in another chat. */
export function markCopy({ store }: StoreEngine, copyId: string, chats: readonly string[]): void {
  store.writeSetting(COPY_KEY + copyId, JSON.stringify(chats));
}

/** Whether the message is a copy of a request that the person wrote in another chat and an agent handed over. */
export function isHandOffCopy({ store }: StoreEngine, messageId: string): boolean {
  return store.readSetting(COPY_KEY + messageId) !== null;
}

/** The other chats in which the person may take a request back. Empty if version 0.40 has handed the request over. */
export function chatsBefore({ store }: StoreEngine, messageId: string | null | undefined): string[] {
  return messageId ? parseTexts(store.readSetting(COPY_KEY + messageId)?.value) : [];
}
