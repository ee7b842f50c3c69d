import type { PublicLinksInput, PublicLinksStatus, PublicLinksTestResult } from '@norv/shared/public-links';
import type { CeoApprovalEffect, CeoApprovalsState } from '@norv/shared/records/approval';
import type {
  BudgetSettings,
  CardDensity,
  CardDisplay,
  MacDownloadsSettings,
  MacFolderSetting,
  ViewSettings,
} from '@norv/shared/records/settings';
import { get, post, put, remove } from './untyped-requests.ts';

/** Changes the person's default density or that of one agent. Null makes the agent use the default again. */
export type CardDisplayChange = { default: CardDensity } | { agentId: string; density: CardDensity | null };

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
};
