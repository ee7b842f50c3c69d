import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { SuggestionChip } from '../../client/suggestions.ts';
import type { AttachmentQueue } from '../attachments/queue.ts';

export interface ComposerProps {
  chat: Chat;
  /** The one who answers; absent in rounds, threads, direct messages and the main chat. */
  agent?: Agent | undefined;
  /** An answer is being written: there is something to stop. */
  running: boolean;
  /** `useAttachmentQueue` of the same chat and thread. */
  drafts: AttachmentQueue;
  /** Takes picked and pasted files, as the drop zone around the composer does. */
  addFiles: (files: readonly File[]) => void;
  /** Replies go to the thread of this message. */
  threadId?: string | undefined;
  /** The large form of the start screen. */
  hero?: boolean;
  /** With the message as the daemon has stored it; also when another chat has taken this one's place meanwhile. */
  onSent?: ((message: Message) => void) | undefined;
  /** For the large form; without them it offers its own. */
  suggestions?: readonly SuggestionChip[] | undefined;
  suggestionStyle?: 'chips' | 'cards' | undefined;
}

/** Where a person writes, speaks and attaches. Another chat or thread gets a composer of its own. */
export function Composer(_: ComposerProps): null {
  return null;
}
