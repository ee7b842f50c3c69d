import { EFFECT_LABEL, HARD_EFFECTS } from '@norv/shared/effects';
import { LEVEL_INFO } from '@norv/shared/levels';
import { type CeoApprovalEffect, EFFECTS, type Effect, type Preview } from '@norv/shared/records/approval';
import type { CardDensity } from '@norv/shared/records/settings';

export interface EffectInfo {
  label: string;
  /** Always asks, whatever the agent's level. */
  hard: boolean;
}

export const effectInfo = Object.fromEntries(
  EFFECTS.map((effect) => [effect, { label: EFFECT_LABEL[effect], hard: HARD_EFFECTS.includes(effect) }]),
) as Record<Effect, EffectInfo>;

/** The trust levels to choose from, with all that each one means. */
export const trustLevelOptions = LEVEL_INFO.map(({ id, name, text, extra }) => ({
  id,
  name,
  text: extra ? `${text} ${extra}` : text,
}));

/** "L2" gives "Kollege". */
export function trustLevelName(level: string): string {
  return trustLevelOptions.find(({ id }) => id === level)?.name ?? level;
}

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
