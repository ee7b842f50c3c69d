import type { PushLevel } from '@norv/shared/records/devices';

export const PUSH_LEVEL_LABELS: Record<PushLevel, string> = {
  all: 'alle',
  decisions: 'nur Entscheidungen',
  off: 'aus',
};

/** Explains how to pair a new device. */
export const PAIRING_HINT =
  'Am Handy in der Norvd-App den QR-Code scannen. Am Mac oder PC: Norvd öffnen → „Mit meinem Server verbinden“ → Adresse und Code eingeben.';

export function deviceCountText(count: number): string {
  return `${count} ${count === 1 ? 'Gerät' : 'Geräte'}`;
}
