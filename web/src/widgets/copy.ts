import { useEffect, useState } from 'react';
import { toast } from '../ui/layers/toast.tsx';

/**
 * Copies a text to the clipboard, with HTML also for programs that paste formatted text. Returns whether it worked, and
 * shows a message if it didn't.
 */
export async function copyText(text: string, html?: string): Promise<boolean> {
  if (!('clipboard' in navigator)) {
    if (copyByCommand(text, html)) return true;
    toast.error(
      'Kopieren geht hier nicht — der Browser erlaubt die Zwischenablage nur über https oder localhost.',
    );
    return false;
  }
  try {
    const isCopied = html !== undefined && (await copyFormatted(text, html));
    if (!isCopied) await navigator.clipboard.writeText(text);
    return true;
  } catch {
    toast.error('Kopieren ging nicht');
    return false;
  }
}

/** Copies a text together with its HTML. Returns false if the browser takes only plain text. */
async function copyFormatted(text: string, html: string): Promise<boolean> {
  const blobOf = (type: string, content: string) => ({ [type]: new Blob([content], { type }) });
  try {
    const types = { ...blobOf('text/plain', text), ...blobOf('text/html', html) };
    await navigator.clipboard.write([new ClipboardItem(types)]);
    return true;
  } catch {
    return false;
  }
}

/**
 * Copies with the older `execCommand`, which also works over plain http. A listener provides the text, because
 * selecting it in a field would fail in a dialog that traps the focus.
 */
function copyByCommand(text: string, html?: string): boolean {
  let copied = false;
  const onCopy = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    event.clipboardData?.setData('text/plain', text);
    if (html) event.clipboardData?.setData('text/html', html);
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

/** The state of a button that copies a text and confirms it for a moment. */
export function useCopy(): { copied: boolean; copy: (text: string, html?: string) => Promise<void> } {
  // A counter instead of a flag, so that copying again restarts the timer.
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);

  async function copy(text: string, html?: string): Promise<void> {
    const went = await copyText(text, html);
    setCopies((before) => (went ? before + 1 : 0));
  }
  return { copied: copies > 0, copy };
}
