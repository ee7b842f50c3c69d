import type { PushLevel } from '@norv/shared/records/devices';

export const PUSH_LEVEL_LABELS: Record<PushLevel, string> = {
  all: 'alle',
  decisions: 'nur Entscheidungen',
  off: 'aus',
};

export function deviceCountText(count: number): string {
  return `${count} ${count === 1 ? 'Gerät' : 'Geräte'}`;
}
