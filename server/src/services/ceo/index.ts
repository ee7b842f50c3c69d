/**
 * The CEO: an ordinary agent with the fixed id `CEO_ID`, which answers in every person's main chats.
 *
 * `ensureCeo` creates it and binds those chats to it. In each of its turns there, the engine appends the text of
 * `prompts/ceo.ts` to the system prompt and registers the tools of `tools/`. A tool acts at once only when the person
 * asked. In a wake-up the CEO reads and posts cards, and in an external run it only reads.
 */

import type { Chat } from '@norv/shared/records/chat';

/** The most tasks that the CEO has delegated for one person at a time. */
export const CEO_MAX_DELEGATIONS = 3;

/** The harness's own tools in a CEO turn without chat tools. */
export const CEO_BUILTIN = ['WebSearch', 'WebFetch'];

/** All tools of the CEO. Those that a run registers are pre-approved. */
export const CEO_TOOLS = [
  'delegate',
  'start_round',
  'norv_status',
  'propose_agents',
  'change_agent',
  'set_department_lead',
  'skills',
  'propose_skills',
  'change_skills',
  'remember_name',
  'propose_plan',
  'projects',
  'change_project',
  'move_task',
  'merge_projects',
  'read_chat',
  'norv_help',
];

/** The tools that only read. The CEO keeps them in every run. */
export const CEO_READ_TOOLS = ['norv_status', 'skills', 'norv_help', 'projects'];

/** The tools that post a card for the person to accept. The CEO keeps them in wake-ups, but not in external runs. */
export const CEO_CARD_TOOLS = [
  'propose_agents',
  'change_agent',
  'propose_skills',
  'change_skills',
  'propose_plan',
  'change_project',
  'move_task',
  'merge_projects',
];

/** The tool for reading a person's chats with other agents. It exists only in a conversation with that person. */
export const READ_CHAT_TOOL = 'read_chat';

/** The answer of a tool that acts at once, in a turn of a call that the daemon started. */
export const FROM_NORVD = 'Aus einer Meldung von Norvd heraus nicht — frag den Nutzer im Anruf.';

/** One run of the CEO in one of its conversations. */
export interface CeoRunContext {
  /** The whole run is a wake-up, or a call whose turns cannot be told apart. */
  wake: boolean;
  /** The wake-up comes from a time routine that a person set up, so the CEO may delegate and start rounds. */
  routine?: boolean;
  /**
   * Only in a call: whether the daemon started the current turn. Throws when the tool call belongs to no turn, and
   * the tool must not catch that.
   */
  wakeNow?: () => boolean;
  /** The run is a voice call. */
  call?: boolean;
  /** The run was started by a webhook or a live artifact. */
  external: boolean;
  /** The person's message that started the turn. */
  fromMessage: string | null;
  /** The agents that had this request before, in a hand-off chain. */
  chain: string[];
  /** The run's counter of commitments. */
  run?: { commitments: number };
  /** The conversation itself. */
  source?: Chat;
}

/** Whether the current turn runs without a person's request. May throw, so a tool calls it first, outside any `try`. */
export function unaskedNow(context: Pick<CeoRunContext, 'wake' | 'wakeNow'>): boolean {
  return context.wake || (context.wakeNow?.() ?? false);
}
