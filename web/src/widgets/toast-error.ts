import { errorText } from '@norv/shared/errors';
import { toast } from '../ui/layers/toast.tsx';

/** Shows an error as a toast. For a refused request, this is the daemon's message. */
export function toastError(error: unknown): void {
  toast.error(errorText(error));
}
