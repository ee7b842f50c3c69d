import type { PublicLinksInput, PublicLinksStatus, PublicLinksTestResult } from '@norv/shared/public-links';
import type { CeoApprovalEffect, CeoApprovalsState } from '@norv/shared/records/approval';
import type { Department } from '@norv/shared/records/project';
import type { ApprovalLogPage, ApprovalRule, RuleAction, RuleOverview } from '@norv/shared/records/rules';
import type {
  BudgetSettings,
  CardDensity,
  CardDisplay,
  MacDownloadsSettings,
  MacFolderSetting,
  ViewSettings,
} from '@norv/shared/records/settings';
import type { OwnerProfile } from '@norv/shared/records/state';
import { buildQuery } from '../http.ts';
import { type Done, get, patch, post, put, remove } from './requests.ts';

/** Changes the person's default density or that of one agent. Null makes the agent use the default again. */
export type CardDisplayChange = { default: CardDensity } | { agentId: string; density: CardDensity | null };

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

export type NewDepartment = Pick<Department, 'name'> & Partial<Pick<Department, 'symbol' | 'parentId'>>;

export const settings = {
  setCardDisplay: (change: CardDisplayChange) => put<CardDisplay>('/api/card-display', change),
  /** Sets whether the CEO may read the person's chats with an agent. Returns all agents for which it may. */
  setCeoReads: (agentId: string, on: boolean) => put<string[]>('/api/ceo-reads', { agentId, on }),
  setCeoApprovals: (change: { effects: CeoApprovalEffect[] }) =>
    put<CeoApprovalsState>('/api/ceo-approvals', change),
  removeCeoGrant: (key: string) =>
    remove<CeoApprovalsState>(`/api/ceo-approvals/grants/${encodeURIComponent(key)}`),
  setBudgetSettings: (changes: Partial<BudgetSettings>) =>
    put<BudgetSettings>('/api/budget-settings', changes),
  setViewSettings: (changes: Partial<ViewSettings>) => put<ViewSettings>('/api/view-settings', changes),
  setOwner: (profile: OwnerProfile) => put<OwnerProfile>('/api/owner', profile),
  /** With `probe`, the daemon checks again whether it may read the folder. */
  macDownloads: (probe = false) => get<MacDownloadsSettings>(`/api/mac-downloads${probe ? '?probe=1' : ''}`),
  setMacDownloads: (enabled: boolean) => put<MacDownloadsSettings>('/api/mac-downloads', { enabled }),
  macFolders: (probe = false) => get<MacFolderSetting[]>(`/api/mac-folders${probe ? '?probe=1' : ''}`),
  setMacFolder: (id: MacFolderSetting['id'], enabled: boolean) =>
    put<MacFolderSetting[]>('/api/mac-folders', { id, enabled }),
  publicLinks: () => get<PublicLinksStatus>('/api/public-links'),
  setPublicLinks: (changes: PublicLinksInput) => put<PublicLinksStatus>('/api/public-links', changes),
  setPublicLinksEnabled: (enabled: boolean) =>
    put<PublicLinksStatus>('/api/public-links/enabled', { enabled }),
  testPublicLinks: () => post<PublicLinksTestResult>('/api/public-links/test', {}),
  purgePublicLinks: () => post<PublicLinksStatus>('/api/public-links/purge', {}),
  discardStalePublicLinks: () => post<PublicLinksStatus>('/api/public-links/discard-stale', {}),

  approvalLog: (filter: ApprovalLogFilter = {}) =>
    get<ApprovalLogPage>(`/api/approvals/log${buildQuery(filter)}`),
  rules: () => get<ApprovalRule[]>('/api/rules'),
  rulesOverview: () => get<RuleOverview>('/api/rules/overview'),
  addRule: (rule: NewRule) => post<ApprovalRule>('/api/rules', rule),
  setRule: (ruleId: string, changes: { action?: RuleAction; note?: string }) =>
    patch<ApprovalRule>(`/api/rules/${ruleId}`, changes),
  removeRule: (ruleId: string) => remove<Done>(`/api/rules/${ruleId}`),

  createDepartment: (department: NewDepartment) => post<Department>('/api/departments', department),
  updateDepartment: (departmentId: string, changes: Partial<Omit<Department, 'id'>>) =>
    patch<Department>(`/api/departments/${departmentId}`, changes),
  /** Returns how many agents and projects moved to the parent department, and which ones could not be moved. */
  deleteDepartment: (departmentId: string) =>
    remove<{ ok: true; agents: number; projects: number; skipped: string[] }>(
      `/api/departments/${departmentId}`,
    ),
  reorderDepartments: (ids: string[]) => post<Department[]>('/api/departments/order', { ids }),
};
