/*
 * Maps the calls about grants, the approval log and rules to their routes.
 */
import type { ApprovalLogQuery, NewRule, RuleChanges } from '@norv/shared/api/rules';
import { get, patch, post, remove } from './requests.ts';

export const rules = {
  // The route calls its placeholder `:id`, so the agent's id has to be renamed here.
  grants: (agentId: string) => get('/api/agents/:id/grants', { id: agentId }),
  // The key of the grant travels in the body, not in the path.
  removeGrant: (agentId: string, key: string) => remove('/api/agents/:id/grants', { id: agentId }, { key }),
  approvalLog: (query: ApprovalLogQuery = {}) => get('/api/approvals/log', query),
  rules: () => get('/api/rules'),
  rulesOverview: () => get('/api/rules/overview'),
  addRule: (rule: NewRule) => post('/api/rules', rule),
  setRule: (id: string, changes: RuleChanges) => patch('/api/rules/:id', { id }, changes),
  removeRule: (id: string) => remove('/api/rules/:id', { id }),
};
