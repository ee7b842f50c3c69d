import { fields, parseJson } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import { useMemo } from 'react';
import { draftKey, useDraft } from '../../client/draft.ts';
import { type EditedInput, editedInput, fieldText, type TypedFields } from './edited-input.ts';

export interface ActionEdit {
  /**
   * The texts that the person has typed, by argument. This window keeps them until `discard`, also while the card is
   * hidden.
   */
  typed: TypedFields;
  /** The arguments with these changes. */
  edited: EditedInput;
  /** The changes that the arguments do not have, in the person's words. After a decision, these were not used. */
  missing: { name: string; text: string }[];
  type: (name: string, text: string) => void;
  discard: () => void;
}

/** A person's edit of the action on a card. */
export function useActionEdit(messageId: string, { input, preview }: CardOf<'approval'>): ActionEdit {
  const [draft, setDraft] = useDraft(draftKey(messageId));
  return useMemo(() => {
    const typed = textsIn(draft);
    const edited = editedInput(input, typed, preview);
    const isMissing = (name: string) =>
      name in edited.problems || JSON.stringify(edited.input[name]) !== JSON.stringify(input[name]);
    return {
      typed,
      edited,
      missing: Object.entries(typed).flatMap(([name, text]) => (isMissing(name) ? { name, text } : [])),
      type: (name, text) => {
        const { [name]: _before, ...others } = typed;
        const isUnchanged = text === fieldText(name, input[name]);
        const next = isUnchanged ? others : { ...others, [name]: text };
        setDraft(Object.keys(next).length > 0 ? JSON.stringify(next) : '');
      },
      discard: () => setDraft(''),
    };
  }, [draft, setDraft, input, preview]);
}

function textsIn(draft: string): TypedFields {
  // An agent may name an argument "constructor".
  const texts: Record<string, string> = Object.create(null);
  for (const [name, text] of Object.entries(fields(parseJson(draft)))) {
    if (typeof text === 'string') texts[name] = text;
  }
  return texts;
}
