import { useEffect, useState } from 'react';
import { toast } from '../ui/toast.tsx';

/** Puts a text into the clipboard and answers whether it went; a failure is told here. */
export async function copyText(text: string): Promise<boolean> {
  if (!('clipboard' in navigator)) {
    if (copyByCommand(text)) return true;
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

/**
 * The older way, which also works over plain http. The text comes from a listener instead of a selected field, which a
 * dialog that holds the focus wouldn't allow.
 */
function copyByCommand(text: string): boolean {
  let copied = false;
  const onCopy = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    event.clipboardData?.setData('text/plain', text);
    copied = event.clipboardData !== null;
  };
  document.addEventListener('copy', onCopy, true);
  try {
    return document.execCommand('copy') && copied;
  } catch {
    return false;
  } finally {
    document.removeEventListener('copy', onCopy, true);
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
