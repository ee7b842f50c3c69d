import type { ApprovalStatus, Effect } from '../records/approval.ts';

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

/** The effects that a person has to approve each time, at every level. Neither rules nor the CEO can approve them. */
export const HARD_EFFECTS: readonly Effect[] = ['delete', 'money', 'permissions', 'production', 'legal'];

/** Whether the effect reaches people or data outside of Norvd, so that a repetition would do harm. */
export function reachesOutside(effect: Effect): boolean {
  return effect !== 'read' && effect !== 'internal';
}

/** The labels are in lower case. Capitalise them where the layout needs it. */
const APPROVAL_RESULT_LABEL: Readonly<Record<Exclude<ApprovalStatus, 'open'>, string>> = {
  approved: 'freigegeben',
  rejected: 'abgelehnt',
  expired: 'verfallen',
};

/** Returns the label of a stored effect. An unknown value, for example of an older version, is returned unchanged. */
export function effectLabel(stored: string): string {
  return labelOf(EFFECT_LABEL, stored);
}

/** Returns the label of a stored result. An unknown value is returned unchanged. */
export function approvalResultLabel(stored: string): string {
  return labelOf(APPROVAL_RESULT_LABEL, stored);
}

function labelOf(labels: Readonly<Record<string, string>>, stored: string): string {
  return Object.hasOwn(labels, stored) ? (labels[stored] ?? stored) : stored;
}
