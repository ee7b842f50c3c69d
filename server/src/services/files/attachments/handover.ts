import { basename, join, sep } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { readStored } from '#base/files/stored-file.ts';
import { attempt } from '#db/attempt.ts';
import type { Engine } from '#engine/index.ts';
import { storedFile } from './read.ts';
import { writeAttachment } from './write.ts';

/**
 * Copies the files that agents have shown in rounds from their work folders to `folder`, because the rounds go on after
 * the work folders were archived or deleted. `isLeaving` selects the files. Never rejects.
 */
export async function keepRoundFiles(
  engine: Pick<Engine, 'store' | 'config'>,
  isLeaving: (path: string) => boolean,
  folder: string,
): Promise<void> {
  const { store, config } = engine;
  const slices = new Slices();
  for (const { id, chatId, path } of store.attachmentsUnder(config.root + sep)) {
    if (!isLeaving(path) || !store.isRound(chatId) || store.chatDeleted(chatId)) continue;
    attempt('Anhang einer Runde behalten', () => {
      const file = storedFile(engine, id);
      const data = file && readStored(file);
      if (!data) return;
      const copy = join(folder, id, basename(path));
      writeAttachment(null, copy, data);
      store.setAttachmentPath(id, copy);
    });
    await slices.pause();
  }
}
