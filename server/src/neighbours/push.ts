import type { PushTestResult } from '@norv/shared/records/devices';
import type { Attachment, Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';

/** Notices to phones. The engine's `push` is undefined while push is off. */
export interface PushService {
  /** A message of the daemon that belongs to no task, for its addressees. */
  notice(message: Message): void;
  /** Files were added to a message after its notice. Amends a notice that still waits, or sends one of its own. */
  files(message: Message, attachments: readonly Attachment[]): void;
  /** A notice that can't wait, to all of a person's devices. May fail. */
  hint(title: string, body: string, data: Record<string, unknown>, userId: string): Promise<void>;
  /** The person just acted here: what they did needs no notice elsewhere. `source` is a device id or "local". */
  action(source: string, userId: string): void;
  test(deviceId: string): Promise<PushTestResult>;
  /** How the last notice went. */
  last(): { time: Timestamp; ok: boolean; hint: string | null } | null;
  stop(): void;
}
