import type { Timestamp } from './timestamp.ts';

/** The effects that a tool call can have. */
export const EFFECTS = [
  'read',
  'internal',
  'communicate',
  'publish',
  'modify-external',
  'delete',
  'money',
  'permissions',
  'production',
  'legal',
] as const;
export type Effect = (typeof EFFECTS)[number];

/** The effects that the CEO may approve in a person's name. */
export const CEO_APPROVAL_EFFECTS = ['communicate', 'publish', 'modify-external'] as const;
export type CeoApprovalEffect = (typeof CEO_APPROVAL_EFFECTS)[number];

/** How long a permission applies: for this action, until the task ends, or always for this agent. */
export const GRANT_SCOPES = ['once', 'task', 'always'] as const;
export type GrantScope = (typeof GRANT_SCOPES)[number];

const APPROVAL_STATUSES = ['open', 'approved', 'rejected', 'expired'] as const;
export type ApprovalStatus = (typeof APPROVAL_STATUSES)[number];

/**
 * The possible outcomes of an approved action. "failed" means that its answer was an error, "skipped" that it was not
 * carried out, and "unknown" that no answer came, so that only a look at its target can tell.
 */
export const OUTCOMES = ['done', 'failed', 'skipped', 'unknown'] as const;
export type ActionOutcome = (typeof OUTCOMES)[number];

/** A readable preview of an action, which a person can check. */
export type Preview = MailPreview | FilePreview | TextPreview | FieldsPreview;

export interface MailPreview {
  kind: 'mail';
  /** The mail server or connection that sends the mail. */
  account?: string;
  to: string[];
  cc?: string[];
  bcc?: string[];
  subject: string;
  /** The tool's argument for the subject, if the call lacks it. A person may add one. */
  missingSubject?: string;
  /** The full wording. */
  text: string;
  /** The thread or message that the mail replies to. */
  inReplyTo?: string;
  /** File names. */
  attachments?: string[];
  /** The attached files, if Norvd reads them. The approval covers exactly their contents. */
  files?: { name: string; size: number; modified?: Timestamp; newer?: NewerFile }[];
  /** Further versions of the wording, such as one in HTML. */
  otherBodies?: PreviewField[];
  /** All other arguments of the call. */
  otherFields?: PreviewField[];
  /** The addresses in `otherFields`, to which the mail may go as well. */
  otherAddresses?: string[];
}

/** A newer file that may be another version of one, and that people may rather want to send. */
export interface NewerFile {
  /** The file's name. Cards of earlier releases lack it, and there it is that of the older file. */
  name?: string;
  created: Timestamp;
  /** The name of the agent or person who has made or sent it. Missing for a file of a project. */
  by?: string;
  /** The person, if one has sent it. */
  userId?: string;
  /** The task or the words for which it was made, or its place in the project. */
  origin?: string;
  /** The place where people can open the file: an attachment, or a path in a project. */
  attachmentId?: string;
  projectId?: string;
  path?: string;
}

export interface FilePreview {
  kind: 'file';
  path: string;
  /** The new content when the whole file is written. */
  content?: string;
  /** The replaced and the replacing text of an edit. */
  old?: string;
  new?: string;
}

export interface TextPreview {
  kind: 'text';
  text: string;
}

export interface FieldsPreview {
  kind: 'fields';
  fields: PreviewField[];
}

/** One argument of a call, with the tool's own name for it. */
export interface PreviewField {
  name: string;
  value: string;
  /** The unit of an amount, such as "Cent", if the tool names it. */
  unit?: string;
  /**
   * The members that the tool takes in cents, if the argument is a list of objects, also those of lists within it.
   * `value` then has its JSON.
   */
  inCents?: string[];
}

/** A stored "always allowed" permission of an agent. */
export interface AgentGrant {
  key: string;
  label: string;
  created: Timestamp;
}

/** A question of an agent with up to four answers to pick. */
export interface Question {
  question: string;
  options: string[];
  freeText: boolean;
}

/** A permission that lets the CEO approve certain actions for one person. */
export interface CeoGrant {
  id: string;
  effect: CeoApprovalEffect;
  /** A mail domain for "communicate", otherwise the name of a tool. It is in lower case and never empty. */
  target: string;
  /** If set, the permission applies only to this agent. */
  agentId?: string;
  created: Timestamp;
}

/** A person's setting "Der CEO entscheidet für dich". */
export interface CeoApprovalsState {
  effects: CeoApprovalEffect[];
  grants: CeoGrant[];
}
