import type { AgentGrant } from '@norv/shared/records/approval';
import type { ApprovalLogPage, ApprovalRule, RuleAction, RuleOverview } from '@norv/shared/records/rules';
import { buildQuery } from '../http.ts';
import { type Done, get, patch, post, remove } from './untyped-requests.ts';

export type ApprovalLogFilter = {
  status?: 'approved' | 'rejected' | 'expired' | '';
  agentId?: string;
  decidedBy?: string;
  from?: string;
  to?: string;
  limit?: number;
  offset?: number;
};

export type NewRule = Pick<ApprovalRule, 'action'> &
  Partial<Pick<ApprovalRule, 'effect' | 'target' | 'agentId' | 'note'>>;

export const rules = {
  grants: (agentId: string) => get<AgentGrant[]>(`/api/agents/${agentId}/grants`),
  removeGrant: (agentId: string, key: string) => remove<Done>(`/api/agents/${agentId}/grants`, { key }),
  approvalLog: (filter: ApprovalLogFilter = {}) =>
    get<ApprovalLogPage>(`/api/approvals/log${buildQuery(filter)}`),
  rules: () => get<ApprovalRule[]>('/api/rules'),
  rulesOverview: () => get<RuleOverview>('/api/rules/overview'),
  addRule: (rule: NewRule) => post<ApprovalRule>('/api/rules', rule),
  setRule: (ruleId: string, changes: { action?: RuleAction; note?: string }) =>
    patch<ApprovalRule>(`/api/rules/${ruleId}`, changes),
  removeRule: (ruleId: string) => remove<Done>(`/api/rules/${ruleId}`),
};
