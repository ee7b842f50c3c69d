import { fields, parseJson } from '@norv/shared/json';
import { draftKey, draftOf, setDraft, useDraft } from '../client/draft.ts';
import { cardKey, reconsider } from '../client/wishes/index.ts';

/**
 * A proposal with the person's changes, and a function that changes some of its fields. This window keeps the changes
 * while the card is hidden, and when the page is loaded again.
 */
export function useCardEdits<T extends object>(
  messageId: string,
  proposed: T,
): [edited: T, change: (part: Partial<T>) => void] {
  const key = draftKey(messageId);
  const [draft] = useDraft(key);
  const change = (part: Partial<T>) => {
    // The button that opens and closes the form takes a decision back itself, and the answer to one closes it, too.
    if (!('form' in part) && !reconsider(cardKey(messageId))) return;
    setDraft(key, JSON.stringify({ ...fields(parseJson(draftOf(key))), ...part }));
  };
  return [{ ...proposed, ...fields(parseJson(draft)) }, change];
}
