/**
 * Lets the CEO decide approval cards on a person's behalf, within the powers that the person has delegated.
 *
 * A review checks those powers and the review limits, asks the model, checks again that nothing has changed, and
 * applies the hard rules before approving. The model's answer cannot extend the powers. If any check or the model
 * call fails, the card stays with the person.
 */

export { hardRule } from './hard-rule.ts';
export { block, previewText } from './prompt-blocks.ts';
export {
  addCeoGrant,
  isCeoEffect,
  readCeoApprovals,
  removeCeoGrant,
  updateCeoApprovals,
} from './settings.ts';
