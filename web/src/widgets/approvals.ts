import type { CeoApprovalEffect, Effect, Preview } from '@norv/shared/records/approval';
import type { CardDensity } from '@norv/shared/records/settings';

export interface EffectInfo {
  label: string;
  /** Always asks, whatever the agent's level. */
  hard: boolean;
}

export const effectInfo: Record<Effect, EffectInfo> = {
  read: { label: 'Lesen', hard: false },
  internal: { label: 'Intern', hard: false },
  communicate: { label: 'Mitteilen', hard: false },
  publish: { label: 'Veröffentlichen', hard: false },
  'modify-external': { label: 'Extern ändern', hard: false },
  delete: { label: 'Löschen', hard: true },
  money: { label: 'Geld', hard: true },
  permissions: { label: 'Rechte', hard: true },
  production: { label: 'Produktion', hard: true },
  legal: { label: 'Rechtlich', hard: true },
};

/** The height at which the details of a card are cut; none shows them whole. */
export const CARD_CLAMP_HEIGHTS: Record<CardDensity, string | undefined> = {
  minimal: '5rem',
  compact: '10.5rem',
  detailed: undefined,
};

/** What the CEO may decide in the person's place. */
export const CEO_APPROVAL_TARGETS: readonly { id: CeoApprovalEffect; label: string; text: string }[] = [
  {
    id: 'communicate',
    label: 'Mails',
    text: 'Nur an Adressen, die du selbst geschrieben hast — andere Nachrichten nie.',
  },
  {
    id: 'publish',
    label: 'Veröffentlichen',
    text: 'Beiträge und Posts, die ein Norvd veröffentlichen will.',
  },
  {
    id: 'modify-external',
    label: 'Extern ändern',
    text: 'Nur sicher erkannte Aktionen in Apps (Anlegen, Ändern, Beschriften) — unbekannte nie.',
  },
];

/** What an approval is about, in a few words: the file's name or the recipients. */
export function approvalTargetText(preview: Preview): string | null {
  if (preview.kind === 'file') return preview.path.split('/').at(-1) || null;
  if (preview.kind === 'mail') return preview.to.join(', ') || null;
  return null;
}
