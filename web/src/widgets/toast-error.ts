import { errorText } from '@norv/shared/errors';
import { toast } from '../ui/toast.tsx';

/** What went wrong, as a toast: the daemon's own sentence for a refusal. */
export function toastError(error: unknown): void {
  toast.error(errorText(error));
}
