import { lines, sections } from '#prompts/text.ts';
import { historyLines } from '#services/approval/later-words.ts';
import { readElsewhere, saidAfter } from '#services/approval/unread-words.ts';
import { chatsOfRequest } from '#services/approval/work-chats.ts';
import { type Extract, storedExtracts } from '#services/files/attachments/extract.ts';
import { excerptFiles, excerptStart, otherFiles } from '../chats/chat-excerpt.ts';
import type { Engine } from '../index.ts';
import { namingOthers } from './unanswered.ts';

export const EXCERPT_MESSAGES = 12;

const HEADING = 'Bisheriger Verlauf dieses Chats (Auszug, deine frühere Sitzung ist nicht mehr verfügbar):';

const SAID_TO_COLLEAGUES =
  'Kollegen, die mit diesen Bitten zu tun hatten, hat der Nutzer in dieser Zeit geschrieben. Ändert das eine Bitte oder das, was du von ihnen hast, gilt es. Alles andere darin ist nicht deine Aufgabe:';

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
    readBefore(engine, chatId, untilBefore),
    engine.attachments.promptText(files, [], { tools, extracts: texts }),
    tools && engine.attachments.listText(otherFiles(engine, chatId, files, untilBefore)),
  );
}

/** The words of people to colleagues since the excerpt begins, as far as the agent read them in the ended session. */
function readBefore(engine: Engine, chatId: string, untilBefore: string | null): string {
  const chat = engine.store.chat(chatId);
  const read = readElsewhere(engine, chatId);
  if (!chat || !read) return '';
  const start = excerptStart(engine, chatId, EXCERPT_MESSAGES, untilBefore);
  const [, ...others] = chatsOfRequest(engine, chatId, untilBefore);
  const said = saidAfter(engine, others, [start, 0], { ownChat: chatId });
  const words = namingOthers(
    engine,
    chat,
    said.filter(({ created }) => created <= read[0]),
  );
  return words.length > 0 ? lines(SAID_TO_COLLEAGUES, ...historyLines(words)) : '';
}

/** Formats the history for a harness that cannot resume the chat's session. Null if it is empty. */
export function withHistoryHeading(history: string): string | null {
  return history ? `${HEADING}\n${history}` : null;
}
