import { useState } from 'react';

export interface SkillText {
  text: string;
  setText: (text: string) => void;
  isChanged: boolean;
  /** Whether the skill has a newer revision than the one that the person began to change. */
  isChangedElsewhere: boolean;
  /** Call after saving. Text that was typed meanwhile is based on the new revision. */
  saved: (revision: number) => void;
  /** Discards the person's changes if the editor still has this text. Newer changes are kept. */
  discard: (text: string) => void;
}

/**
 * The text in the editor. It follows the stored text until the person changes it, so that loading the skill again
 * never removes typed text.
 */
export function useSkillText(storedFile: string, revision: number): SkillText {
  // Text areas normalise line breaks. Without this, a text with other line breaks would always count as changed.
  const stored = storedFile.replace(/\r\n?/g, '\n');
  /** The changed text with the revision on which it is based, or null without changes. */
  const [typed, setTyped] = useState<{ text: string; revision: number } | null>(null);
  // The changes were saved, or the person has restored the stored text.
  if (typed?.text === stored) setTyped(null);
  return {
    text: typed?.text ?? stored,
    setText: (text) => setTyped((now) => ({ text, revision: now?.revision ?? revision })),
    isChanged: typed !== null && typed.text !== stored,
    isChangedElsewhere: typed !== null && typed.revision < revision,
    saved: (next) => setTyped((now) => now && { ...now, revision: next }),
    discard: (text) => setTyped((now) => (now?.text === text ? null : now)),
  };
}
