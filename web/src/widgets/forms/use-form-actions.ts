import { errorText } from '@norv/shared/errors';
import { useState } from 'react';
import { useIsMounted } from '../../client/use-is-mounted.ts';
import { toastError } from '../toast-error.ts';
import { type Actions, useActions } from './use-actions.ts';

export interface FormActions extends Actions {
  /** The error of the last action, for an `ErrorNote` in the form. The next action clears it. */
  error: string | null;
  setError: (error: string | null) => void;
}

/** `useActions` for a form that shows errors itself. After the form was closed, an error is shown as a notice. */
export function useFormActions(): FormActions {
  const [error, setError] = useState<string | null>(null);
  const isOpen = useIsMounted();
  const actions = useActions((failure) => {
    if (isOpen()) setError(errorText(failure));
    else toastError(failure);
  });
  return {
    ...actions,
    error,
    setError,
    run(name, action) {
      setError(null);
      return actions.run(name, action);
    },
  };
}
