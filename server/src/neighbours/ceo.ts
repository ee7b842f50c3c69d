import type { Agent, Harness } from '@norv/shared/records/agent';
import type { SettingCard } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { missing } from './missing.ts';

/** Most tasks that the CEO hands out in one conversation at a time. */
export const CEO_MAX_DELEGATIONS = 3;

/** The harness's own tools in a CEO turn without chat tools. */
export const CEO_BUILTIN = ['WebSearch', 'WebFetch'];

/** All tools of the CEO. */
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

/** One turn of the CEO in its own conversation. */
export interface CeoRunContext {
  /** Nobody asked for the run: the CEO reads and lays cards, and nothing more. */
  wake: boolean;
  /** Woken by a time routine that a person set up, which counts as asked. */
  routine?: boolean;
  /**
   * Only in a call, asked at every tool call: whether the turn comes from the daemon. Throws when the call
   * belongs to no turn, and the tool has to let that through.
   */
  wakeNow?: () => boolean;
  call?: boolean;
  /** Started from outside. */
  external: boolean;
  /** The person's message that started the turn. */
  fromMessage: string | null;
  /** The agents that had this request before, in a hand-off chain. */
  chain: string[];
  /** The run's counter of promises. */
  run?: { commitments: number };
  /** The conversation itself. */
  source?: Chat;
}

/** Whether the turn running now was asked for by nobody. */
export function unaskedNow(context: Pick<CeoRunContext, 'wake' | 'wakeNow'>): boolean {
  return context.wake || (context.wakeNow?.() ?? false);
}

/**
 * Makes sure that the CEO exists and answers in the main chat. Null as long as there can't be one: then the
 * reception answers.
 */
export function ensureCeo(_engine: object): Agent | null {
  return null;
}

/** The CEO's tools for one run in its conversation. */
export function ceoTools(_engine: object, _ceo: Agent, _chat: Chat, _context: CeoRunContext): McpToolDef[] {
  return [];
}

/** What the CEO's system prompt adds to that of every agent. `tools` is there when the turn has chat tools. */
export function ceoSystemAddon(
  _engine: object,
  _principal: string,
  _harness: Harness,
  _tools: object | null,
): string {
  return '';
}

/** Tells a person in the CEO's conversation that a task the CEO delegated waits on a card. Never throws. */
export function announceTaskNews(
  _engine: object,
  _taskId: string,
  _event: 'question' | 'approval',
  _messageId: string,
): void {}

/** The agents whose chats with this person the CEO may read. */
export function readCeoReads(_store: object, _userId: string): string[] {
  return [];
}

/** Switches one of them; returns them all. */
export function updateCeoReads(
  _store: object,
  _userId: string,
  _change: { agentId?: unknown; on?: unknown },
): string[] {
  return missing('Chats zum Mitlesen');
}

/** Cards on which the CEO proposes to change, move or merge projects. */
export interface CeoProjects {
  /** Applies an open card. `set` stores the card's new state. */
  decide(
    message: Message,
    card: SettingCard,
    edited: Record<string, string>,
    userId: string,
    set: (patch: Partial<SettingCard>) => Message,
  ): Message;
}

export const noCeoProjects = (): CeoProjects => ({
  decide: () => missing('Projekte'),
});
