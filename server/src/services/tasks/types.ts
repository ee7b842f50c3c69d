/** Arguments and results of the task service that other services also use. */

import type { GrantScope } from '@norv/shared/records/approval';
import type { ToolRule } from '@norv/shared/records/apps';
import type { TaskWait } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Execution } from '#runtime/adapter.ts';
import type { PlannedFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';

/** Who wrote a run's prompt: the person for whom the task runs, another person in its round, or the daemon. */
export type PromptSource = 'requester' | 'human' | 'norv';

export interface StartOptions {
  /** Start the run only if the task is still waiting for this when its turn in the queue comes. */
  onlyIfWaitingFor?: TaskWait;
  /** Defaults to `norv`. */
  from?: PromptSource;
  /** The message id of the card whose decision the prompt tells. */
  card?: string;
}

/** Why the daemon pauses a task. Without a reason, a person has paused it. */
export interface PauseReason {
  /** The sentence that people read. */
  hint: string;
  /** Set if the daemon will also continue the task. */
  waitsFor?: TaskWait;
}

/** How a task was created. All fields but `requestedBy` are stored as markers that limit what the task may do. */
export interface TaskFlags {
  /** The person who has asked for the task. Null if that is not known. Missing: the only person of the chat. */
  requestedBy?: string | null | undefined;
  /** Other people of the round may have asked for the task, too. */
  bySeveral?: boolean;
  /** From an external run, such as a webhook routine or a live artifact. */
  external?: boolean;
  /** From a voice call. */
  call?: boolean;
  /** From the wake-up that follows a colleague's finished sub-task. */
  handBack?: boolean;
  /** The agents that handed the request on. The lowest of their levels counts. */
  chain?: readonly string[];
}

/** The person's message to the CEO that led to a delegated task. */
export interface TaskOrigin {
  chatId: string;
  messageId: string;
  text: string;
}

export interface TaskDelegation {
  /** The agent that delegates the task. */
  by: string;
  sourceChatId: string;
  /** The message whose attachments are copied to the task. */
  sourceMessage: string | null;
  /** An earlier message whose attachments are copied too. */
  planMessage?: string | null;
  origin?: TaskOrigin;
}

/** A person's words in one turn of a voice call. */
export interface CallUtterance {
  /** Unchanged when the turn is repeated. */
  key: string;
  runId: string;
  /** The recognised words. */
  question: string;
  startedAt: Timestamp;
  quickCall?: boolean;
  typed?: boolean;
}

export interface ApprovalDecision {
  decision: 'approve' | 'reject';
  rationale?: string;
  /** The call as the person changed it. */
  input?: unknown;
  scope?: GrantScope;
}

export type ApprovalBy = { kind: 'human'; userId: string } | { kind: 'ceo'; agentId: string; reason: string };

/** Who wrote a message instead of deciding on a card, and where. */
export interface InsteadFrom {
  user: string;
  source: 'task' | 'chat' | 'call' | 'quick-call';
  messageId?: string;
  runId?: string;
  /** A note for the agent beside the person's words, for example about their files. People don't see it. */
  agentNote?: string;
}

/** The person's reaction to a card, as the waiting call receives it. */
export type Verdict =
  /** `input` is the version that the person changed, or else the stored one. */
  | { kind: 'approved'; input: unknown; changed: boolean }
  | { kind: 'rejected'; rationale: string | null; byCeo: boolean }
  | { kind: 'answer'; text: string }
  | InsteadVerdict;

export interface InsteadVerdict {
  kind: 'instead';
  text: string;
  /** Where the agent reads the words: with another call's result, or in the next run's prompt. */
  elsewhere?: 'other' | 'next';
}

export type CardOutcome = Verdict | { kind: 'timeout' } | { kind: 'aborted' };

/** Facts about a call that the caller of the approval check already knows. */
export interface CheckPreset {
  /** Used instead of the policy's classification. */
  classification: Classification;
  rule: ToolRule;
  /** Ignore earlier approvals of this tool. */
  fresh?: boolean;
  /** The files that an app call would send. */
  files?: PlannedFile[];
}

export type CheckResult =
  /** `approved` means that a card, a remembered grant or a trust rule allowed the call. */
  | { behavior: 'allow'; updatedInput: unknown; files?: PlannedFile[]; approved?: boolean }
  /**
   * `instead` means that the message contains the person's new words, and `rejected` that the person has decided against
   * the call.
   */
  | { behavior: 'deny'; message: string; instead?: boolean; rejected?: boolean };

export type GatewayResult =
  { allowed: true; input: unknown; files?: PlannedFile[] } | { allowed: false; message: string };

export type { AccessNeed } from '@norv/shared/computer-use/settings';

/** Whether access was granted, or the message that the person wrote instead. */
export type AccessAnswer = boolean | { instead: string };

/** The properties of a run that the office tools need. */
export interface OfficeRun {
  runId: string;
  taskId: string | null;
  agentId: string;
  computerKey: string;
  workDir: string;
  runDir: string;
  /** The folders that an external task may only read. */
  readOnly: string[];
  /** The container in which PDFs are rendered. Null if the run has none. */
  execution: Execution | null;
  /** Set in a chat, which shows files at once. In a task they are collected at the end of the run. */
  chat?: {
    /** Saves the file. Returns the part of the answer that names its location, or null if it could not be saved. */
    save(file: string, data: Uint8Array, tool: string): Promise<string | null>;
    /** Shows the file to the person and returns the answer for the agent. */
    done(file: string, addition: string): string;
  };
}
