import type { McpToolDef } from '#base/mcp/tool.ts';
import type { UnreadNews } from '#services/approval/unread-news.ts';
import { heldByWords, openSentence, type Reader } from '#services/approval/unread-words.ts';
import type { Engine } from '../index.ts';

/** The tools after which somebody works on their own, and may send, pay or delete something. */
const STARTS_WORK: ReadonlySet<string> = new Set([
  'artifact_ask',
  'ask_colleague',
  'continue_task',
  'create_task',
  'delegate',
  'hand_off',
  'request_task',
  'start_round',
]);

/**
 * Lets an agent read everything that people have said meanwhile before it gives work to somebody, because they may have
 * taken the order back. Returns all other tools unchanged.
 */
export function readingWordsFirst(
  engine: Engine,
  tool: McpToolDef,
  reader: Reader,
  news: UnreadNews,
): McpToolDef {
  if (!STARTS_WORK.has(tool.name)) return tool;
  return {
    ...tool,
    handler: async (...request) => {
      await openSentence(engine, reader.chats);
      return heldByWords(engine, reader, news) ?? tool.handler(...request);
    },
  };
}
