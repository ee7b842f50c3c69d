import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { missing, notFound } from './missing.ts';

/** Chats of several people and agents, in which the agents take turns. */
export interface Groups {
  /** A person wrote: the next pass begins. */
  humanMessage(chat: Chat, message: Message): void;
  /** Typed names of members become mentions. */
  normalize(chatId: string, text: string): string;
  /** The thread of a reply to this message. */
  threadFor(chatId: string, parentId: unknown): string | null;
  /** The names of its people, joined for a sentence. */
  humanNames(round: Chat | string): string;
  taskEnded(task: Task): void;
  /** An agent is woken in a round. `onDone` hears once how it went, or nothing when the turn was dropped. */
  wake(
    chatId: string,
    agentId: string,
    reason: string,
    onDone: (result?: GroupPostResult) => void,
    options?: { external?: boolean },
  ): 'gone' | 'busy' | 'queued';
  /** Ends posts that run or are planned; false when nothing did. */
  stop(chatId: string): boolean;
  /** The same for a round that is deleted. */
  forget(chatId: string): void;
  /** Takes the agent out of all rounds. */
  agentArchived(agentId: string): void;

  /** The values come as they were sent. */
  create(values: NewRound, userId: string, actor?: string): Chat;
  /** The direct message of two people. */
  openDm(userId: string, otherId: unknown): Chat;
  /** Brings a second agent into a conversation with one. */
  fromDirect(chatId: string, agentId: unknown, userId: string): Promise<Chat>;
  /** Starts the round with this message as the agent's first post. */
  kickoff(chat: Chat, text: string, agentId: string, options?: { external?: boolean }): Message;
  update(chatId: string, values: RoundPatch): Chat;
  addMember(chatId: string, agentId: string): Chat;
  removeMember(chatId: string, agentId: string): Chat;
  setMuted(chatId: string, agentId: string, muted: boolean): Chat;
  addPerson(chatId: string, userId: string): Chat;
  removePerson(chatId: string, userId: string): Chat;
  typing(chatId: string, userId: string, on: boolean): { ok: true };
  pause(chatId: string): Chat;
  resume(chatId: string, action: 'continue' | 'lead' | 'stop', userId: string): Chat;
  continueWithoutMe(chatId: string, userId: string): Chat;
  /** The person passes over the question for which the round waits. */
  dismiss(chatId: string, userId: string): Chat;
  resultSeen(messageId: string): Message;

  /** The tool `group_pass`: the agent has nothing to add. */
  passTool(run: { passed?: string | null }): McpToolDef[];
}

/** One post of an agent in a round, as the engine gets it. */
export interface GroupRun {
  agentId: string;
  cycleId: string;
  /** The message to which the post answers; null when the agent was woken. */
  fromMessage: string | null;
  wake?: boolean;
  external?: boolean;
  /** Follows the agent's own system prompt. */
  system: string;
  /** What the memory is searched for. */
  searchText: string;
  threadId?: string;
  /** Called exactly once. */
  onEnd(result: GroupPostResult): void;
  /** The round was stopped before the post began. */
  cancelled?: () => boolean;
}

export interface GroupPostResult {
  /** Null when the run was refused before there was a message. */
  messageId: string | null;
  text: string;
  /** Why the agent had nothing to add, possibly empty; null when it said something. */
  passed: string | null;
  ok: boolean;
  error?: string;
  /** Only when a run really started. */
  runId?: string;
  /** The tasks that the post made. */
  tasks?: string[];
}

export interface NewRound {
  title?: unknown;
  memberIds?: unknown;
  leadId?: unknown;
  peopleIds?: unknown;
  projectId?: unknown;
  mode?: unknown;
  goal?: unknown;
  deadline?: unknown;
}

export interface RoundPatch {
  title?: unknown;
  leadId?: unknown;
  limits?: unknown;
  mode?: unknown;
  goal?: unknown;
  deadline?: unknown;
}

/** Agents propose a round, and a person decides. */
export interface RoundProposals {
  tool(agent: Agent, chat: Chat, options?: { external?: boolean }): McpToolDef[];
  decide(
    messageId: string,
    decision: {
      decision: 'create' | 'reject';
      title?: string;
      members?: string[];
      leadId?: string | null;
      kickoff?: string;
    },
  ): Message;
}

/** The tools of a member: asking a colleague for a task, and closing a work round. */
export function roundTools(
  _engine: object,
  _agent: Agent,
  _chat: Chat,
  _run: object,
  _group: GroupRun,
): McpToolDef[] {
  return [];
}

export const noGroups = (): Groups => ({
  humanMessage: () => {},
  normalize: (_chatId, text) => text,
  threadFor: (_chatId, parentId) => (parentId ? notFound('Nachricht für den Thread nicht gefunden') : null),
  humanNames: () => 'Nutzer',
  taskEnded: () => {},
  wake: () => 'gone',
  stop: () => false,
  forget: () => {},
  agentArchived: () => {},

  create: () => missing('Runden'),
  openDm: () => missing('Direktnachrichten'),
  fromDirect: async () => missing('Runden'),
  kickoff: () => missing('Runden'),
  update: () => notFound(NO_ROUND),
  addMember: () => notFound(NO_ROUND),
  removeMember: () => notFound(NO_ROUND),
  setMuted: () => notFound(NO_ROUND),
  addPerson: () => notFound(NO_ROUND),
  removePerson: () => notFound(NO_ROUND),
  typing: () => notFound(NO_ROUND),
  pause: () => notFound(NO_ROUND),
  resume: () => notFound(NO_ROUND),
  continueWithoutMe: () => notFound(NO_ROUND),
  dismiss: () => notFound(NO_ROUND),
  resultSeen: () => notFound('Kein Ergebnis einer Arbeitsrunde gefunden'),

  passTool: () => [],
});

export const noRoundProposals = (): RoundProposals => ({
  tool: () => [],
  decide: () => notFound('Kein Runden-Vorschlag gefunden'),
});

const NO_ROUND = 'Runde nicht gefunden';
