/**
 * Lets an agent read what people have said meanwhile before it gives work to somebody. People take back orders in words
 * that Norvd doesn't understand as a "Stopp", but the agent does. If the order still holds, the agent calls the tool
 * again. The same words hold nothing back a second time.
 *
 * In a call, the agent also reads the words in the answers of all other tools.
 */

import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import type { UnreadNews } from '#services/approval/unread-news.ts';
import { NOT_DONE_YET } from '#services/call/texts.ts';
import { withNote } from '#services/tasks/supplements/texts.ts';
import type { CallTurn } from '../types.ts';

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

interface RunningTurn {
  /** The turn of a call, if the running one belongs to a call. */
  call(): Pick<CallTurn, 'newWords'> | undefined;
  /** Returns the refusal of a tool in a chat because of words that the agent has not read. */
  heldBack(): string | null;
}

/** Wraps a tool, which `news` has to watch. */
export function tellingNewWords(
  tool: McpToolDef,
  news: UnreadNews,
  { call, heldBack }: RunningTurn,
): McpToolDef {
  const startsWork = STARTS_WORK.has(tool.name);
  const takeWords = async () => {
    const words = (await call()?.newWords?.(startsWork)) ?? null;
    if (words) news.told(words);
    return words;
  };
  const handler = async (...request: Parameters<McpToolDef['handler']>): Promise<string | McpResult> => {
    if (!call()) return (startsWork && heldBack()) || tool.handler(...request);
    if (!startsWork) return withNote(await tool.handler(...request), await takeWords());
    const words = (await takeWords()) ?? news.unread();
    return words ? `${words}\n${NOT_DONE_YET}` : tool.handler(...request);
  };
  return { ...tool, handler };
}
