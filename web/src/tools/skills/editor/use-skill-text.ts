import { useState } from 'react';

export interface SkillText {
  text: string;
  setText: (text: string) => void;
  isChanged: boolean;
  /** Drops the person's changes to this text. What was typed since it was read stays. */
  discard: (text: string) => void;
}

/**
 * The text in the editor. It follows the stored text for as long as the person hasn't changed it, so that loading the
 * skill again never takes away what was typed.
 */
export function useSkillText(storedFile: string): SkillText {
  // Text areas know no other line breaks, and a text with them would always count as changed.
  const stored = storedFile.replace(/\r\n?/g, '\n');
  /** Null without changes. */
  const [typed, setTyped] = useState<string | null>(null);
  // Saved, or typed back to what is stored.
  if (typed === stored) setTyped(null);
  return {
    text: typed ?? stored,
    setText: setTyped,
    isChanged: typed !== null && typed !== stored,
    discard: (text) => setTyped((now) => (now === text ? null : now)),
  };
}
