import type { Timestamp } from './timestamp.ts';

/** What an action does to the world. */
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

/** The effects that the CEO may decide in a person's name. */
export const CEO_APPROVAL_EFFECTS = ['communicate', 'publish', 'modify-external'] as const;
export type CeoApprovalEffect = (typeof CEO_APPROVAL_EFFECTS)[number];

/** How long a permission holds: for this action, until the task ends, or always for this agent. */
export const GRANT_SCOPES = ['once', 'task', 'always'] as const;
export type GrantScope = (typeof GRANT_SCOPES)[number];

export const APPROVAL_STATUSES = ['open', 'approved', 'rejected', 'expired'] as const;
export type ApprovalStatus = (typeof APPROVAL_STATUSES)[number];

/** What an action will do, in words that a person can check. */
export type Preview = MailPreview | FilePreview | TextPreview | FieldsPreview;

export interface MailPreview {
  kind: 'mail';
  /** The mail server or connection that sends. */
  account?: string;
  to: string[];
  cc?: string[];
  bcc?: string[];
  subject: string;
  /** The full wording. */
  text: string;
  /** The thread or message that is answered. */
  inReplyTo?: string;
  /** File names. */
  attachments?: string[];
  /** Further versions of the wording, such as one in HTML. */
  otherBodies?: PreviewField[];
  /** All other arguments of the call. */
  otherFields?: PreviewField[];
  /** The addresses in `otherFields`, to which the mail may go as well. */
  otherAddresses?: string[];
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

/** One argument of a call, under the tool's own name for it. */
export interface PreviewField {
  name: string;
  value: string;
}

/** A remembered "always allowed" of an agent. */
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

/** A narrow power with which the CEO decides for one person what fits it. */
export interface CeoGrant {
  id: string;
  effect: CeoApprovalEffect;
  /** For "communicate" a mail domain, else a tool name; lower case and never empty. */
  target: string;
  /** Only for this agent. */
  agentId?: string;
  created: Timestamp;
}

/** A person's setting "Der CEO entscheidet für dich". */
export interface CeoApprovalsState {
  effects: CeoApprovalEffect[];
  grants: CeoGrant[];
}
