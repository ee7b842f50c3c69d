import type { Effect, GrantScope } from './approval.ts';
import type { ToolRule } from './apps.ts';
import type { Timestamp } from './timestamp.ts';

/** "ask": always raise a card; "trust": mails to the target, and actions on pages there, run without one. */
export const RULE_ACTIONS = ['ask', 'trust'] as const;
export type RuleAction = (typeof RULE_ACTIONS)[number];

/** A rule by sentence; it belongs to one person and never holds for others. */
export interface ApprovalRule {
  id: string;
  /** Null is all of the person's agents. */
  agentId: string | null;
  /** Null is any effect. */
  effect: Effect | null;
  /** A mail address or a domain in lower case; null is by effect only. */
  target: string | null;
  action: RuleAction;
  /** The person's own sentence. */
  note: string;
  created: Timestamp;
  /** The rule as a German sentence, the same everywhere. */
  sentence: string;
  /** What a rule about mail doesn't cover. */
  caveat: string | null;
  /** It may be switched to "trust". */
  trustable: boolean;
}

/** A remembered "immer" in the rule overview. */
export interface RuleGrantRow {
  agentId: string;
  agentName: string;
  key: string;
  label: string;
  created: Timestamp;
  /** Holds for all people; only the owner may delete it. */
  shared: boolean;
}

export interface RuleOverview {
  grants: RuleGrantRow[];
  /** Only for the owner: tools whose rule isn't the default. */
  toolRules: { connection: string; tool: string; rule: ToolRule }[];
  /** What the CEO decides for the asking person. */
  ceoEffects: Effect[] | null;
  /** The owner is asking. */
  owner: boolean;
}

/** One decided approval; the fields at the end are there only when the person sees its chat. */
export interface ApprovalLogRow {
  id: string;
  created: Timestamp;
  decided: Timestamp | null;
  agentId: string | null;
  agentName: string | null;
  effect: Effect;
  status: 'approved' | 'rejected' | 'expired';
  /** A person's id, the CEO's, or "rule:" with the id of the rule that let it through. */
  decidedBy: string | null;
  decidedByLabel: string;
  scope: GrantScope | null;
  /** The asking person sees its chat. */
  full: boolean;
  tool?: string;
  title?: string;
  rationale?: string | null;
  taskId?: string | null;
  chatId?: string | null;
}

export interface ApprovalLogPage {
  rows: ApprovalLogRow[];
  /** All rows the person may see under the filter. */
  total: number;
  offset: number;
  limit: number;
}
