import type { ActionOutcome } from '@norv/shared/records/approval';
import type { ToolRule } from '@norv/shared/records/apps';
import type { McpResult } from '#base/mcp/tool.ts';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import type { MailAttachment, PlannedFile, UrlFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';

/** The run for which the gateway works. */
export interface GatewayContext {
  agentId: string;
  /** Read at each call: in a chat it is a getter, because the tools of a warm process outlive a turn. */
  runId: string;
  /** Null in a chat. */
  taskId: string | null;
  /** The person whose connections the run may use, or the id of a round with further people. */
  principal: string;
  /** Reads mail attachments by path, or says why not. */
  files?: (paths: string[]) => { files: MailAttachment[] } | { error: string };
  urlFile?: UrlFileResolver;
  /** Adds to each file that the call would send the newer one that the card has to name. */
  withNewer?: (files: PlannedFile[], input: unknown) => PlannedFile[];
  /** Called before files are read, and after files were written for the run. Never rejects. */
  syncFiles?: () => Promise<unknown>;
  /** Adds a line to the task's timeline. */
  step?: (text: string) => void;
  /** Receives what is known of the call's outcome so far. The latest one counts when the call has ended. */
  outcome?: (outcome: ActionOutcome) => void;
  /**
   * Called if the call was certainly not carried out. If a person had approved it, makes the approval valid again, and
   * returns what the agent has to know about that.
   */
  giveBack?: (when: 'now' | 'after-sign-in') => string | null;
}

/** Reads the file that the value of a URL field names. Null means that the value is no path and stays as it is. */
export type UrlFileResolver = (
  value: string,
) => { file: UrlFile; data: Uint8Array } | { error: string } | null;

/** Asks the run's approval check before a call, which may wait for a person. */
export type GatewayCheck = (call: {
  /** With its prefix `mcp__apps__`. */
  tool: string;
  input: unknown;
  classification: Classification;
  rule: ToolRule;
  signal: AbortSignal;
  files?: PlannedFile[];
}) => Promise<
  /** The input as it was approved, and the files that are bound to the approval. */
  | { allowed: true; input?: unknown; files?: PlannedFile[] | null }
  /** The message is for the agent. */
  | { allowed: false; message: string }
>;

/** Called with each result, which it may replace. For a member's connection, `fetch` passes the network guard. */
export type GatewayAfter = (
  result: McpResult,
  source: { app: string; fetch: GuardedFetch },
) => Promise<McpResult>;
