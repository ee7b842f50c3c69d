import { EFFECT_LABEL, HARD_EFFECTS } from '@norv/shared/approvals/effects';
import { LEVEL_INFO } from '@norv/shared/approvals/levels';
import { type CeoApprovalEffect, EFFECTS, type Effect, type Preview } from '@norv/shared/records/approval';
import type { CardDensity } from '@norv/shared/records/settings';

export interface EffectInfo {
  label: string;
  /** Whether the effect needs an approval at every level. */
  hard: boolean;
}

export const effectInfo = Object.fromEntries(
  EFFECTS.map((effect) => [effect, { label: EFFECT_LABEL[effect], hard: HARD_EFFECTS.includes(effect) }]),
) as Record<Effect, EffectInfo>;

/** The levels that can be chosen for an agent, each with its full description. */
export const trustLevelOptions = LEVEL_INFO.map(({ id, name, text, extra }) => ({
  id,
  name,
  text: extra ? `${text} ${extra}` : text,
}));

/** Returns the name of a level, such as "Kollege" for "L2". */
export function trustLevelName(level: string): string {
  return trustLevelOptions.find(({ id }) => id === level)?.name ?? level;
}

/** The maximum height of a card's details, by density. Undefined shows them completely. */
export const CARD_CLAMP_HEIGHTS: Record<CardDensity, string | undefined> = {
  minimal: '5rem',
  compact: '10.5rem',
  detailed: undefined,
};

/** The kinds of approvals that the CEO may decide in the person's place. */
export const CEO_APPROVAL_TARGETS: readonly { id: CeoApprovalEffect; label: string; text: string }[] = [
  {
    id: 'communicate',
    label: 'Mails',
    text: 'Nur an Adressen, die du selbst geschrieben hast — andere Nachrichten nie.',
  },
  {
    id: 'publish',
    label: 'Veröffentlichen',
    text: 'Beiträge und Posts, die ein Agent veröffentlichen will.',
  },
  {
    id: 'modify-external',
    label: 'Extern ändern',
    text: 'Nur sicher erkannte Aktionen in Apps (Anlegen, Ändern, Beschriften) — unbekannte nie.',
  },
];

/** Returns the target of an approval: the file's name or the recipients. */
export function approvalTargetText(preview: Preview): string | null {
  if (preview.kind === 'file') return preview.path.split('/').at(-1) || null;
  if (preview.kind === 'mail') return preview.to.join(', ') || null;
  return null;
}
