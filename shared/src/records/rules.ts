import type { Effect, GrantScope } from './approval.ts';
import type { ToolRule } from './apps.ts';
import type { Timestamp } from './timestamp.ts';

/**
 * The actions of a rule. "ask" always requires a card, and "trust" allows mails to the target and actions on its pages
 * without one.
 */
export const RULE_ACTIONS = ['ask', 'trust'] as const;
export type RuleAction = (typeof RULE_ACTIONS)[number];

/** An approval rule that a person has stated in a sentence. It applies only to that person. */
export interface ApprovalRule {
  id: string;
  /** The agent for which the rule applies. Null means all of the person's agents. */
  agentId: string | null;
  /** The effect for which the rule applies. Null means any effect. */
  effect: Effect | null;
  /** A mail address or domain in lower case. If it is null, the rule applies to any target. */
  target: string | null;
  action: RuleAction;
  /** The person's own sentence. */
  note: string;
  created: Timestamp;
  /** The rule as a German sentence, the same everywhere. */
  sentence: string;
  /** A note about what a rule for mails doesn't cover, or null. */
  caveat: string | null;
  /** Whether the rule can be changed to "trust". */
  trustable: boolean;
}

/** A stored permission "immer" in the overview of rules. */
export interface RuleGrantRow {
  agentId: string;
  agentName: string;
  key: string;
  label: string;
  created: Timestamp;
  /** Whether the permission applies to all people. The page then offers its removal only to the owner. */
  shared: boolean;
}

export interface RuleOverview {
  grants: RuleGrantRow[];
  /** Only for the owner: tools whose rule isn't the default. */
  toolRules: { connection: string; tool: string; rule: ToolRule }[];
  /** The effects that the CEO may approve for the requesting person. */
  ceoEffects: Effect[] | null;
  /** Whether the requesting person is the owner. */
  owner: boolean;
}

/** A decided approval. The optional fields are only present if the requesting person can see its chat. */
export interface ApprovalLogRow {
  id: string;
  created: Timestamp;
  decided: Timestamp | null;
  agentId: string | null;
  agentName: string | null;
  effect: Effect;
  status: 'approved' | 'rejected' | 'expired';
  /** The id of the person or the CEO, or "rule:" and the id of the rule that allowed the action. */
  decidedBy: string | null;
  decidedByLabel: string;
  scope: GrantScope | null;
  /** Whether the requesting person can see its chat. */
  full: boolean;
  tool?: string;
  title?: string;
  rationale?: string | null;
  taskId?: string | null;
  chatId?: string | null;
}

export interface ApprovalLogPage {
  rows: ApprovalLogRow[];
  /** The total number of rows that match the filter and that the person may see. */
  total: number;
  offset: number;
  limit: number;
}
