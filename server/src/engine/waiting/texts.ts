import { trimTrailing } from '@norv/shared/text';
import { SEE_WHAT_IS_DONE } from '#services/wake-ups.ts';
import type { Over } from './rules.ts';

/**
 * The line about work that ended after its agent may have begun. `work` is the beginning of the sentence, such as "Die
 * Arbeit mit „Notion“ wurde". Null if the work ended for another reason.
 */
export function cutOffText(work: string, { kind, reason }: Over): string | null {
  switch (kind) {
    case 'restarted':
    case 'crashed':
      return `${work} unterbrochen, weil norvd neu gestartet wurde. ${SEE_WHAT_IS_DONE}`;
    case 'failed':
      return `${work} unterbrochen: ${trimTrailing(reason, '.')}. ${SEE_WHAT_IS_DONE}`;
    case 'stopped':
      return `${work} gestoppt. ${SEE_WHAT_IS_DONE}`;
    case 'gone':
    case 'old':
    case 'unused':
      return null;
  }
}
