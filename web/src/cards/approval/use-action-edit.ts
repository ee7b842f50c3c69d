import { argumentLabel } from '@norv/shared/approvals/arguments';
import { parseJson } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import { useMemo } from 'react';
import { draftKey, useDraft } from '../../client/draft.ts';
import { cardKey, reconsider } from '../../client/wishes/index.ts';
import {
  type EditedInput,
  editedInput,
  isEditedByRow,
  type TypedFields,
  textsIn,
  typedRows,
  unchangedBeside,
  withText,
} from './edited-input.ts';

export interface CheckedInput extends EditedInput {
  /** The numbers, days and times that the person has to see before they approve the changes beside them. */
  unchanged: string;
}

export interface ActionEdit {
  /**
   * The texts that the person has typed, by argument. This window keeps them until `discard`, also while the card is
   * hidden.
   */
  typed: TypedFields;
  /** The arguments with these changes. */
  edited: CheckedInput;
  /** The changes that the arguments do not have, in the person's words. After a decision, these were not used. */
  missing: { name: string; text: string }[];
  type: (name: string, text: string) => void;
  discard: () => void;
}

/** A person's edit of the action on a card. */
export function useActionEdit(messageId: string, { input, preview }: CardOf<'approval'>): ActionEdit {
  const [draft, setDraft] = useDraft(draftKey(messageId));
  return useMemo(() => {
    const typed = textsIn(parseJson(draft));
    const read = editedInput(input, typed, preview);
    const edited = { ...read, unchanged: unchangedBeside(input, read.input, preview) };
    const isMissing = (name: string) =>
      name in edited.problems || JSON.stringify(edited.input[name]) !== JSON.stringify(input[name]);
    return {
      typed,
      edited,
      missing: Object.entries(typed).flatMap(([name, text]) =>
        isMissing(name) ? typedTexts(name, input[name], text) : [],
      ),
      type: (name, text) => {
        if (!reconsider(cardKey(messageId))) return;
        const next = withText(typed, input, name, text);
        setDraft(Object.keys(next).length > 0 ? JSON.stringify(next) : '');
      },
      discard: () => setDraft(''),
    };
  }, [messageId, draft, setDraft, input, preview]);
}

/** The texts that were typed into one field, or into the rows of a list. */
function typedTexts(name: string, value: unknown, text: string): ActionEdit['missing'] {
  if (!isEditedByRow(value, text)) return [{ name, text }];
  return typedRows(value, text).flatMap((row, index) => {
    const label = `${index + 1}. Eintrag`;
    if (!row) return [{ name: label, text: 'herausgenommen' }];
    return Object.entries(row).map(([member, typed]) => ({
      name: `${label}, ${argumentLabel(member)}`,
      text: typed,
    }));
  });
}
