/**
 * Tells an agent that works in a call what the person has said meanwhile. People take back orders in words that Norvd
 * doesn't understand as a "Stopp", but the agent does.
 *
 * The agent reads the words in the next answer of a tool. A tool that gives work to somebody runs only after that: the
 * agent calls the tool again if the order still holds. The same words hold nothing back a second time.
 */

import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import type { UnreadNews } from '#services/approval/unread-news.ts';
import { NOT_DONE_YET } from '#services/call/texts.ts';
import { withNote } from '#services/tasks/supplements/texts.ts';
import type { CallTurn } from '../types.ts';

/** The tools of a call after which somebody works on their own, and may send, pay or delete something. */
const STARTS_WORK: ReadonlySet<string> = new Set([
  'artifact_ask',
  'ask_colleague',
  'continue_task',
  'create_task',
  'delegate',
  'hand_off',
  'start_round',
]);

/** Wraps a tool, which `news` has to watch. `turn` returns the running turn if it belongs to a call. */
export function tellingNewWords(
  tool: McpToolDef,
  news: UnreadNews,
  turn: () => Pick<CallTurn, 'newWords'> | undefined,
): McpToolDef {
  const startsWork = STARTS_WORK.has(tool.name);
  const takeWords = async () => {
    const words = (await turn()?.newWords?.(startsWork)) ?? null;
    if (words) news.told(words);
    return words;
  };
  const handler = async (...call: Parameters<McpToolDef['handler']>): Promise<string | McpResult> => {
    if (!turn()) return tool.handler(...call);
    if (!startsWork) return withNote(await tool.handler(...call), await takeWords());
    const words = (await takeWords()) ?? news.unread();
    return words ? `${words}\n${NOT_DONE_YET}` : tool.handler(...call);
  };
  return { ...tool, handler };
}
