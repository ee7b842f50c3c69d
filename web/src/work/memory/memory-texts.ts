import { thousands } from '@norv/shared/format';
import type { MemoryStatus } from '@norv/shared/records/memory';
import { counted } from '../../widgets/format.ts';

/** A status text such as "12 Fakten · 3.400 Stücke · heute 2 neu gemerkt". */
export function statusText(status: MemoryStatus | undefined): string {
  if (!status) return 'Was deine Norvds über Chats, Aufträge und Artefakte hinweg wissen';
  const { facts, chunks, factsToday } = status;
  return [
    counted(facts, 'Fakt', 'Fakten'),
    chunks === 1 ? '1 Stück' : `${thousands(chunks)} Stücke`,
    factsToday > 0 && `heute ${factsToday} neu gemerkt`,
  ]
    .filter(Boolean)
    .join(' · ');
}
