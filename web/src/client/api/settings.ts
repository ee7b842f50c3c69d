/*
 * Maps the calls about settings to their routes: card display, the CEO's rights, budget, views,
 * Mac folders and public links. Setters use PUT and send just the values they are given, so a
 * partial change stays partial on its way out.
 */
import type { CardDisplayChange } from '@norv/shared/api/settings';
import type { PublicLinksInput } from '@norv/shared/public-links';
import type { CeoApprovalEffect } from '@norv/shared/records/approval';
import type { BudgetSettings, MacFolderSetting, ViewSettings } from '@norv/shared/records/settings';
import { get, post, put, remove } from './requests.ts';

export const settings = {
  setCardDisplay: (change: CardDisplayChange) => put('/api/card-display', change),
  setCeoReads: (agentId: string, on: boolean) => put('/api/ceo-reads', { agentId, on }),
  setCeoApprovals: (change: { effects: CeoApprovalEffect[] }) => put('/api/ceo-approvals', change),
  removeCeoGrant: (id: string) => remove('/api/ceo-approvals/grants/:id', { id }),
  setBudgetSettings: (changes: Partial<BudgetSettings>) => put('/api/budget-settings', changes),
  setViewSettings: (changes: Partial<ViewSettings>) => put('/api/view-settings', changes),
  // Asks without a probe unless the caller passes true, and sends the flag in both cases.
  macDownloads: (probe = false) => get('/api/mac-downloads', { probe }),
  setMacDownloads: (enabled: boolean) => put('/api/mac-downloads', { enabled }),
  macFolders: (probe = false) => get('/api/mac-folders', { probe }),
  // The type of `id` comes from the settings record, so an unknown folder fails to compile.
  setMacFolder: (id: MacFolderSetting['id'], enabled: boolean) => put('/api/mac-folders', { id, enabled }),
  publicLinks: () => get('/api/public-links'),
  setPublicLinks: (changes: PublicLinksInput) => put('/api/public-links', changes),
  // The switch has a route of its own, so it can be flipped without sending the other link
  // settings.
  setPublicLinksEnabled: (enabled: boolean) => put('/api/public-links/enabled', { enabled }),
  testPublicLinks: () => post('/api/public-links/test'),
  purgePublicLinks: () => post('/api/public-links/purge'),
  discardStalePublicLinks: () => post('/api/public-links/discard-stale'),
};
