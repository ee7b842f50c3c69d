import { useRef, useState } from 'react';

/** What was typed into a field and is not, or not yet, the stored text. */
interface Edit {
  text: string;
  /** The stored text when the edit was sent. As soon as another one is stored, the edit is dropped. */
  sentOver?: string;
}

export interface SavedText {
  text: string;
  isSaving: boolean;
  type(text: string): void;
  /** Shows the stored text again. */
  reset(): void;
  /** Saves what stands in the field. Does nothing while an earlier save is running. */
  save(): Promise<void>;
}

/**
 * The text of a field that is saved by itself, such as a name. The field follows the stored text, but nothing changes
 * in it while the person types. `send` resolves to the text as it was stored, or to null when it was refused: the field
 * then keeps it until another text is stored.
 */
export function useSavedText(stored: string, send: (text: string) => Promise<string | null>): SavedText {
  const [edit, setEdit] = useState<Edit | null>(null);
  const [isSaving, setIsSaving] = useState(false);
  // Enter and the loss of the focus may follow each other before the page is drawn again.
  const isRunning = useRef(false);
  // Drop it for good: the text that it was sent over may be stored again later.
  const isOver = edit?.sentOver !== undefined && edit.sentOver !== stored;
  if (isOver) setEdit(null);
  const text = edit && !isOver ? edit.text : stored;

  return {
    text,
    isSaving,
    type: (next) => setEdit({ text: next }),
    reset: () => setEdit(null),
    async save() {
      if (isRunning.current) return;
      isRunning.current = true;
      setIsSaving(true);
      // From now on the stored text counts: the event about it may arrive before the answer.
      setEdit({ text, sentOver: stored });
      const saved = await send(text);
      isRunning.current = false;
      setIsSaving(false);
      // What was typed meanwhile stays.
      if (saved !== null) setEdit((now) => (now?.sentOver === stored ? { ...now, text: saved } : now));
    },
  };
}
