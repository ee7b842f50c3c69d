import { toast } from '../../ui/toast.tsx';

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
