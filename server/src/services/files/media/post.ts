/** Posts media as a new message of the agent. */

import { errorText } from '@norv/shared/errors';
import type { Attachment, Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { type DroppedMedium, isChatAlive, type MediaBatch } from './place.ts';
import type { MediaEngine, MediaLocation } from './types.ts';

const CAPTION_MAX = 2000;

export interface Posted {
  attachments: Attachment[];
  /** The earlier cards of the media that were not shown again. */
  seen: Attachment[];
  dropped: DroppedMedium[];
}

/**
 * Posts the batch as a new message. Creates none for an empty batch or a deleted chat. If storing fails, all media
 * count as dropped.
 */
export function postBatch(
  engine: MediaEngine,
  location: MediaLocation,
  batch: MediaBatch,
  text: string,
): Posted {
  const canPost = !batch.isEmpty && isChatAlive(engine, location.chatId);
  const message = canPost ? storeMessage(engine, location, batch, text) : null;
  if (message) engine.emitMessage(message, true);
  else batch.discard();
  return { attachments: message?.attachments ?? [], seen: batch.seen, dropped: batch.dropped };
}

function storeMessage(
  { store }: MediaEngine,
  { agentId, chatId, taskId }: MediaLocation,
  batch: MediaBatch,
  text: string,
): Message | null {
  // Mask before cutting. The cut could leave the start of a secret, which would not be recognised any more.
  const masked = store.mask(text, store.maskUser({ taskId, chatId }));
  const caption = cut(masked.trim(), CAPTION_MAX);
  try {
    return store.transaction(() => {
      const message = store.addMessage({ chatId, author: 'agent', agentId, taskId, text: caption });
      const attachments = batch.bind(message.id);
      const types = [...new Set(attachments.map(({ mime }) => mime))];
      store.audit(agentId, 'media.shown', taskId ?? chatId, { count: attachments.length, types });
      return { ...message, attachments };
    });
  } catch (error) {
    console.warn('[norvd] Medien nicht abgelegt', errorText(error));
    return null;
  }
}
