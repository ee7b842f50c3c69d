/**
 * The CEO decides approvals in a person's name: as far as the person lets it, and only where every rule in here holds.
 * What the model says can never do more than the person could have left to it; all else stays with the person.
 */
export { ceoCovers, ceoMayHandle, mailRecipients } from './cover.ts';
export { hardRule } from './hard-rule.ts';
export { block, previewText } from './prompt-blocks.ts';
export { reviewApproval } from './review.ts';
export {
  addCeoGrant,
  isCeoEffect,
  readCeoApprovals,
  removeCeoGrant,
  updateCeoApprovals,
} from './settings.ts';
