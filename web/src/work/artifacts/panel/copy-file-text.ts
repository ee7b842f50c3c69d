import { toast } from '../../../ui/layers/toast.tsx';
import { copyText } from '../../../widgets/copy.ts';
import { fetchFileText } from '../../../widgets/preview/file-text.ts';
import { toastError } from '../../../widgets/toast-error.ts';

/** Copies the whole text at a URL. Returns whether that worked, and shows errors itself. */
export async function copyFileText(url: string): Promise<boolean> {
  try {
    const { text, isCut } = await fetchFileText(url);
    if (!isCut) return await copyText(text);
    toast.error('Zu groß zum Kopieren — bitte herunterladen.');
  } catch (error) {
    toastError(error);
  }
  return false;
}
