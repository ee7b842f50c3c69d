import { useEffect, useState } from 'react';
import { toast } from '../ui/toast.tsx';

/** Puts a text into the clipboard and answers whether it went; a failure is told here. */
export async function copyText(text: string): Promise<boolean> {
  if (!('clipboard' in navigator)) {
    toast.error(
      'Kopieren geht hier nicht — der Browser erlaubt die Zwischenablage nur über https oder localhost.',
    );
    return false;
  }
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    toast.error('Kopieren ging nicht');
    return false;
  }
}

const COPIED_MS = 1500;

/** For a button that copies and says so for a moment. */
export function useCopy(): { copied: boolean; copy: (text: string) => Promise<void> } {
  // Counted, so that copying again starts the moment anew.
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);

  async function copy(text: string): Promise<void> {
    const went = await copyText(text);
    setCopies((before) => (went ? before + 1 : 0));
  }
  return { copied: copies > 0, copy };
}
