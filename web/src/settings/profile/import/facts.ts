import type { MemoryImportFact, MemoryImportResult } from '@norv/shared/records/memory';
import { counted } from '../../../widgets/format.ts';

/** A fact that the daemon found in the text, and what the person wants to do with it. */
export interface Proposal {
  text: string;
  isTaken: boolean;
  /** Every agent knows it in every answer. */
  isAlways: boolean;
}

/** Without a model's judgement the facts are raw lines, of which the person has to choose each one. */
export function proposalsOf(facts: readonly MemoryImportFact[], fromModel: boolean): Proposal[] {
  return facts.map(({ text, always }) => ({
    text,
    isTaken: fromModel,
    isAlways: fromModel && always === true,
  }));
}

/** Ticks all facts or none. Without a tick no fact stays marked as "Immer". */
export function takeAll(proposals: readonly Proposal[], isTaken: boolean): Proposal[] {
  return proposals.map((proposal) => ({
    ...proposal,
    isTaken,
    isAlways: isTaken && proposal.isAlways,
  }));
}

export function takenFacts(proposals: readonly Proposal[]): MemoryImportFact[] {
  return proposals.flatMap(({ text, isTaken, isAlways }) =>
    isTaken && text.trim() ? [{ text: text.trim(), scope: 'norv', always: isAlways }] : [],
  );
}

export function importResultText({ added, always, skipped }: MemoryImportResult): string {
  return [
    `${counted(added, 'Fakt', 'Fakten')} übernommen`,
    always > 0 && `${always} davon wissen alle Agenten immer`,
    skipped > 0 && `${skipped} waren schon bekannt`,
  ]
    .filter(Boolean)
    .join(' · ');
}
