import { useCallback } from 'react';
import { attachmentQueue } from '../attachments/queue.ts';

/** Returns a function that adds files to the attachment queue of a chat or thread and starts their upload. */
export function useAddFiles(chatId: string, threadId?: string): (files: readonly File[]) => void {
  return useCallback(
    (files) => {
      const { add } = attachmentQueue(chatId, threadId);
      for (const file of files) void add(file, { name: file.name || 'datei' });
    },
    [chatId, threadId],
  );
}
