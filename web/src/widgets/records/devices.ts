import type { PushLevel } from '@norv/shared/records/devices';

export const PUSH_LEVEL_LABELS: Record<PushLevel, string> = {
  all: 'alle',
  decisions: 'nur Entscheidungen',
  off: 'aus',
};
