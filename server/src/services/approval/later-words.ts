import { messageTimeText } from '#base/time/berlin-time.ts';
import type { RecentMessage } from '#db/store/messages.ts';
import { indented } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { Attachments } from '#services/files/attachments/index.ts';

type Said = Pick<RecentMessage, 'text' | 'attachments' | 'created'>;

const MESSAGES_MAX = 10;
const MESSAGE_MAX = 4000;

/**
 * Repeats what people have written since an approval that is carried out late, for example after a new sign-in. The
 * agent has read these messages, but would take the approval for the newer word. Empty if nobody has written anything.
 */
export function laterWords(words: readonly Said[]): string {
  if (words.length === 0) return '';
  return lines(
    'Seit dieser Freigabe hat der Nutzer noch geschrieben, und du kennst es schon. Hat er die Aktion darin abgesagt oder geändert, gilt das, und du führst sie nicht aus:',
    ...words.slice(-MESSAGES_MAX).map(historyLine),
  );
}

/** An earlier message with its time, as one entry of a list. */
export function historyLine(said: Said): string {
  const time = messageTimeText(new Date(said.created));
  return `- ${time}: ${indented(Attachments.shortText(said), MESSAGE_MAX)}`;
}
