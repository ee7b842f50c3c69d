import type { Attachment } from '@norv/shared/records/message';
import { lines, sections } from '#prompts/text.ts';
import type { HelperCapabilities, HelperPrompt } from '#services/harness/order/helper-run.ts';
import type { Engine } from '../index.ts';
import { directAttachments } from '../turn/prepare.ts';

/**
 * Builds the reception's prompt. The reception keeps no session and knows only the conversation in `history`, which is
 * empty if the request does not come from a message.
 */
export function receptionPrompt(
  engine: Pick<Engine, 'attachments'>,
  request: string,
  history: string,
  attachments: Attachment[],
): (can: HelperCapabilities) => HelperPrompt {
  return (can) => {
    const direct = directAttachments(engine, can, attachments);
    const shown = direct.map(({ id }) => id);
    return {
      prompt: sections(
        history && lines(RECENT_CHAT, history, '</recent_chat>'),
        request,
        attachments.length > 0 && engine.attachments.promptText(attachments, shown, { tools: false }),
      ),
      ...(direct.length > 0 && { attachments: direct }),
    };
  };
}

const RECENT_CHAT =
  '<recent_chat note="Die letzten Nachrichten im Empfang — nur Kontext, maßgeblich ist die neue Nachricht.">';
