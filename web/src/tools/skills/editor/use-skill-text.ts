import { useState } from 'react';

export interface SkillText {
  text: string;
  setText: (text: string) => void;
  isChanged: boolean;
  /** Discards the person's changes if the editor still has this text. Newer changes are kept. */
  discard: (text: string) => void;
}

/**
 * The text in the editor. It follows the stored text until the person changes it, so that loading the skill again
 * never removes typed text.
 */
export function useSkillText(storedFile: string): SkillText {
  // Text areas normalise line breaks. Without this, a text with other line breaks would always count as changed.
  const stored = storedFile.replace(/\r\n?/g, '\n');
  /** The changed text, or null without changes. */
  const [typed, setTyped] = useState<string | null>(null);
  // The changes were saved, or the person has restored the stored text.
  if (typed === stored) setTyped(null);
  return {
    text: typed ?? stored,
    setText: setTyped,
    isChanged: typed !== null && typed !== stored,
    discard: (text) => setTyped((now) => (now === text ? null : now)),
  };
}
