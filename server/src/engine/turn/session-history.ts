import { sections } from '#prompts/text.ts';
import { type Extract, storedExtracts } from '#services/files/attachments/extract.ts';
import { excerptFiles, otherFiles } from '../chats/chat-excerpt.ts';
import type { Engine } from '../index.ts';

export const EXCERPT_MESSAGES = 12;

const HEADING = 'Bisheriger Verlauf dieses Chats (Auszug, deine frühere Sitzung ist nicht mehr verfügbar):';

interface Reader {
  /** Whether the agent can open files. */
  tools: boolean;
  /** Whether the agent can read all kinds of files with its shell. */
  hasShell: boolean;
  /** The texts that were extracted for this turn. Other Word and Excel files have the text of an earlier turn. */
  extracts?: ReadonlyMap<string, Extract>;
}

/**
 * The conversation before a message, for an agent that begins a new session: an excerpt with the files that people sent
 * in it, and a list of the chat's other files.
 */
export function sessionHistory(
  engine: Engine,
  chatId: string,
  untilBefore: string | null,
  { tools, hasShell, extracts = new Map() }: Reader,
): string {
  const files = excerptFiles(engine, chatId, EXCERPT_MESSAGES, untilBefore);
  const texts = new Map([...storedExtracts(engine, files, hasShell), ...extracts]);
  return sections(
    engine.chatExcerpt(chatId, EXCERPT_MESSAGES, untilBefore),
    engine.attachments.promptText(files, [], { tools, extracts: texts }),
    tools && engine.attachments.listText(otherFiles(engine, chatId, files, untilBefore)),
  );
}

/** Formats the history for a harness that cannot resume the chat's session. Null if it is empty. */
export function withHistoryHeading(history: string): string | null {
  return history ? `${HEADING}\n${history}` : null;
}
