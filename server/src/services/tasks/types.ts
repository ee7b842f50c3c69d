/** The arguments and results of the task service that other services know as well. */

import type { GrantScope } from '@norv/shared/records/approval';
import type { ToolRule } from '@norv/shared/records/apps';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Execution } from '#runtime/adapter.ts';
import type { PlannedFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';

/** Where a run's prompt comes from: a person's message in the task, or anything that the daemon starts. */
export type PromptSource = 'human' | 'norv';

export interface StartOptions {
  /** Run only if the task still waits with exactly this step when the run's turn comes. */
  onlyIfWaiting?: string;
  /** Defaults to `norv`. */
  from?: PromptSource;
}

/** How a task came about. Each flag becomes a marker that caps the task's approvals. */
export interface TaskFlags {
  /** From an external run, such as a webhook routine or a live artifact. */
  external?: boolean;
  /** From a voice call. */
  call?: boolean;
  /** From the wake-up after a colleague's sub-task. */
  handBack?: boolean;
}

/** The person's sentence in a conversation with the CEO to which a delegation goes back. */
export interface TaskOrigin {
  chatId: string;
  messageId: string;
  text: string;
}

export interface TaskDelegation {
  /** The agent that hands the work on. */
  by: string;
  sourceChatId: string;
  /** The message whose attachments the task takes along. */
  sourceMessage: string | null;
  origin?: TaskOrigin;
}

/** A person's words in one turn of a voice call. */
export interface CallUtterance {
  /** Stays the same when the turn is repeated. */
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
  /** The person's own version of the call. */
  input?: unknown;
  scope?: GrantScope;
}

export type ApprovalBy = { kind: 'human'; userId: string } | { kind: 'ceo'; agentId: string; reason: string };

/** Who wrote instead of deciding, and where. */
export interface InsteadFrom {
  user: string;
  source: 'task' | 'chat' | 'call' | 'quick-call';
  messageId?: string;
  runId?: string;
}

/** What a waiting call learns from the person. */
export type Verdict =
  /** `input` is the person's own version where they changed it, else the stored one. */
  | { kind: 'approved'; input: unknown; changed: boolean }
  | { kind: 'rejected'; rationale: string | null; byCeo: boolean }
  | { kind: 'answer'; text: string }
  | InsteadVerdict;

export interface InsteadVerdict {
  kind: 'instead';
  text: string;
  /** The words reach the agent with another call's result, or with the continuation. */
  elsewhere?: 'other' | 'next';
}

export type CardOutcome = Verdict | { kind: 'timeout' } | { kind: 'aborted' };

/** What the caller of the approval check already knows about a call. */
export interface CheckPreset {
  /** Replaces the classifier's judgement. */
  classification: Classification;
  rule: ToolRule;
  /** Never use up an earlier approval of this tool. */
  fresh?: boolean;
  /** The files that an app call would send. */
  files?: PlannedFile[];
}

export type CheckResult =
  /** `approved`: a card, a remembered grant or a trust rule let the call through. */
  | { behavior: 'allow'; updatedInput: unknown; files?: PlannedFile[]; approved?: boolean }
  /** `instead`: the message carries the person's new words. */
  | { behavior: 'deny'; message: string; instead?: boolean };

export type GatewayResult =
  { allowed: true; input: unknown; files?: PlannedFile[] } | { allowed: false; message: string };

export type { AccessNeed } from '@norv/shared/computer-use/settings';

/** Whether the access was granted, or the words that the person wrote instead. */
export type AccessAnswer = boolean | { instead: string };

/** What the office tools need of a run. */
export interface OfficeRun {
  runId: string;
  taskId: string | null;
  agentId: string;
  computerKey: string;
  workDir: string;
  runDir: string;
  /** The folders that an external task may only read. */
  readOnly: string[];
  /** Only there is a PDF rendered. */
  execution: Execution | null;
  /** A chat has no end of a run at which files are collected: it takes them at once. */
  chat?: {
    /** Returns what the answer adds about the place, or null where nothing could be written. */
    save(file: string, data: Uint8Array, tool: string): string | null;
    /** Shows the file to the person and returns the answer for the agent. */
    done(file: string, addition: string): string;
  };
}
