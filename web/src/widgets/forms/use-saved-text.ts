import { useRef, useState } from 'react';

/** Typed text that is not stored, or not yet. */
interface Edit {
  text: string;
  /**
   * The stored text at the time when this text was sent. When the stored text changes after that, the edit is
   * dropped.
   */
  sentOver?: string;
}

export interface SavedText {
  text: string;
  isSaving: boolean;
  type(text: string): void;
  /** Shows the stored text again. */
  reset(): void;
  /** Saves the field's text. Does nothing while an earlier save is running. */
  save(): Promise<void>;
}

/**
 * State of a text field that is saved individually, such as a name. The field follows the stored text, except while
 * the person is typing. `send` resolves to the stored text, or to null when it was refused: the field then keeps the
 * typed text until another one is stored.
 */
export function useSavedText(stored: string, send: (text: string) => Promise<string | null>): SavedText {
  const [edit, setEdit] = useState<Edit | null>(null);
  const [isSaving, setIsSaving] = useState(false);
  // A ref, because Enter and the blur event can follow each other before the next render.
  const isRunning = useRef(false);
  // The edit is over when another text is stored after it was sent. Remove it from the state then: if the earlier text
  // were stored again, the edit would reappear.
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
      // Mark the text as sent before the request, because the event with the new text may arrive before the answer.
      setEdit({ text, sentOver: stored });
      const saved = await send(text);
      isRunning.current = false;
      setIsSaving(false);
      // Keep text that was typed during the request.
      if (saved !== null) setEdit((now) => (now?.sentOver === stored ? { ...now, text: saved } : now));
    },
  };
}
