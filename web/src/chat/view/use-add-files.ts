import { useCallback } from 'react';
import { attachmentQueue } from '../attachments/queue.ts';

/** Puts files into the queue of a chat or thread, which uploads them at once. */
export function useAddFiles(chatId: string, threadId?: string): (files: readonly File[]) => void {
  return useCallback(
    (files) => {
      const { add } = attachmentQueue(chatId, threadId);
      for (const file of files) void add(file, { name: file.name || 'datei' });
    },
    [chatId, threadId],
  );
}
