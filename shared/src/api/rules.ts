import type { AgentGrant } from '../records/approval.ts';
import type { ApprovalLogPage, ApprovalLogRow, ApprovalRule, RuleOverview } from '../records/rules.ts';
import type { Done } from './answers.ts';

/** Approval rules, remembered permissions, and the log of decided approvals. */
export interface RuleRoutes {
  /** The newest requests first. With `format=csv`, the answer is a file with all pages. */
  'GET /api/approvals/log': { query: ApprovalLogQuery & { format?: 'csv' }; answer: ApprovalLogPage };

  /** The person's own permissions for the agent, and those that apply to all people. */
  'GET /api/agents/:id/grants': { answer: AgentGrant[] };
  'DELETE /api/agents/:id/grants': { body: { key: string }; answer: Done };

  'GET /api/rules': { answer: ApprovalRule[] };
  'GET /api/rules/overview': { answer: RuleOverview };
  'POST /api/rules': { body: NewRule; answer: ApprovalRule };
  'PATCH /api/rules/:id': { body: RuleChanges; answer: ApprovalRule };
  'DELETE /api/rules/:id': { answer: Done };
}

export interface ApprovalLogFilter {
  status?: ApprovalLogRow['status'];
  agentId?: string;
  /** The id of a person, "rule:" with the id of a rule, or "ceo". */
  decidedBy?: string;
  /** The first and the last day on which the approval was requested, such as 2026-12-27. */
  from?: string;
  to?: string;
}

export interface ApprovalLogQuery extends ApprovalLogFilter {
  limit?: number;
  offset?: number;
}

/** Without an effect, a target or an agent, the rule applies to all of them. */
export type NewRule = Pick<ApprovalRule, 'action'> &
  Partial<Pick<ApprovalRule, 'effect' | 'target' | 'agentId' | 'note'>>;

export type RuleChanges = Partial<Pick<ApprovalRule, 'action' | 'note'>>;
