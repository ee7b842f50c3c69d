import type { MemoryImportFact, MemoryImportResult } from '@norv/shared/records/memory';
import { counted } from '@norv/shared/text';

/** A fact that was found in the imported text, with the person's choice. */
export interface Proposal {
  text: string;
  isTaken: boolean;
  /** The fact is given to every agent for every answer. */
  isAlways: boolean;
}

/**
 * Creates the list of facts. Facts found by a model are selected initially. Without a model they are the raw lines of
 * the text, which the person has to select.
 */
export function proposalsOf(facts: readonly MemoryImportFact[], fromModel: boolean): Proposal[] {
  return facts.map(({ text, always }) => ({
    text,
    isTaken: fromModel,
    isAlways: fromModel && always === true,
  }));
}

/** Selects all facts or none. Deselected facts also lose the mark "Immer". */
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
    skipped > 0 && `${counted(skipped, 'war', 'waren')} schon bekannt`,
  ]
    .filter(Boolean)
    .join(' · ');
}
