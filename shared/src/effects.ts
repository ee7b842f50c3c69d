import type { ApprovalStatus, Effect } from './records/approval.ts';

export const EFFECT_LABEL: Readonly<Record<Effect, string>> = {
  read: 'Lesen',
  internal: 'Intern',
  communicate: 'Mitteilen',
  publish: 'Veröffentlichen',
  'modify-external': 'Extern ändern',
  delete: 'Löschen',
  money: 'Geld',
  permissions: 'Rechte',
  production: 'Produktion',
  legal: 'Rechtlich',
};

/** The effects that a person decides each time, at every level: no rule and no CEO lets them pass. */
export const HARD_EFFECTS: readonly Effect[] = ['delete', 'money', 'permissions', 'production', 'legal'];

/** Lower case; who shows them capitalises where the layout needs it. */
export const APPROVAL_RESULT_LABEL: Readonly<Record<Exclude<ApprovalStatus, 'open'>, string>> = {
  approved: 'freigegeben',
  rejected: 'abgelehnt',
  expired: 'verfallen',
};

/** The label of a stored effect; a value that today's table lacks is shown as it is. */
export function effectLabel(stored: string): string {
  return labelOf(EFFECT_LABEL, stored);
}

/** The label of a stored result; a value that today's table lacks is shown as it is. */
export function approvalResultLabel(stored: string): string {
  return labelOf(APPROVAL_RESULT_LABEL, stored);
}

function labelOf(labels: Readonly<Record<string, string>>, stored: string): string {
  return Object.hasOwn(labels, stored) ? (labels[stored] ?? stored) : stored;
}
