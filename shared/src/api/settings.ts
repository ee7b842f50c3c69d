import type { PublicLinksInput, PublicLinksStatus, PublicLinksTestResult } from '../public-links.ts';
import type { CeoApprovalEffect, CeoApprovalsState } from '../records/approval.ts';
import type {
  BudgetSettings,
  CardDensity,
  CardDisplay,
  MacDownloadsSettings,
  MacFolderSetting,
  ViewSettings,
} from '../records/settings.ts';

/** Each person's settings, and the owner's settings for everybody. */
export interface SettingsRoutes {
  'GET /api/card-display': { answer: CardDisplay };
  'PUT /api/card-display': { body: CardDisplayChange; answer: CardDisplay };
  'GET /api/view-settings': { answer: ViewSettings };
  'PUT /api/view-settings': { body: Partial<ViewSettings>; answer: ViewSettings };

  'GET /api/ceo-approvals': { answer: CeoApprovalsState };
  'PUT /api/ceo-approvals': { body: { effects: CeoApprovalEffect[] }; answer: CeoApprovalsState };
  'DELETE /api/ceo-approvals/grants/:id': { answer: CeoApprovalsState };
  /** Sets whether the CEO may read the person's chats with an agent. Returns the ids of all agents for which it may. */
  'PUT /api/ceo-reads': { body: { agentId: string; on: boolean }; answer: string[] };

  /** The former limit per task, for which older phone apps still ask. */
  'GET /api/task-budget': { answer: { enabled: false } };
  /** Always refused with 410. */
  'PUT /api/task-budget': { answer: never };
  'GET /api/budget-settings': { answer: BudgetSettings };
  'PUT /api/budget-settings': { body: Partial<BudgetSettings>; answer: BudgetSettings };

  // The folders of the Mac that agents may read. With `probe`, the daemon checks again whether it can read them, and
  // reports the result as an event.

  'GET /api/mac-folders': { query: { probe?: boolean }; answer: MacFolderSetting[] };
  'PUT /api/mac-folders': { body: Pick<MacFolderSetting, 'id' | 'enabled'>; answer: MacFolderSetting[] };
  /** Downloads alone, for older clients. */
  'GET /api/mac-downloads': { query: { probe?: boolean }; answer: MacDownloadsSettings };
  'PUT /api/mac-downloads': { body: { enabled: boolean }; answer: MacDownloadsSettings };

  'GET /api/public-links': { answer: PublicLinksStatus };
  'PUT /api/public-links': { body: PublicLinksInput; answer: PublicLinksStatus };
  /** Turning public links off deletes all open ones. */
  'PUT /api/public-links/enabled': { body: { enabled: boolean }; answer: PublicLinksStatus };
  /** Tests the configuration by uploading, reading and deleting an object. */
  'POST /api/public-links/test': { answer: PublicLinksTestResult };
  /** Deletes all open links now. */
  'POST /api/public-links/purge': { answer: PublicLinksStatus };
  /** Forgets the expired links of earlier configurations. Their objects stay in the storage. */
  'POST /api/public-links/discard-stale': { answer: PublicLinksStatus };
}

/** Changes the person's default density or that of one agent. Null makes the agent use the default again. */
export type CardDisplayChange = { default: CardDensity } | { agentId: string; density: CardDensity | null };
