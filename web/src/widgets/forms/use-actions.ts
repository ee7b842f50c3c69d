import { useRef, useState } from 'react';
import { toastError } from '../toast-error.ts';

export interface Actions {
  isBusy: boolean;
  /** The name of the running action. */
  running: string | null;
  /**
   * Runs an action and resolves to whether it succeeded. An error is passed to `onError`. While an action is running,
   * further calls do nothing, because their buttons are disabled.
   */
  run(name: string, action: () => Promise<unknown>): Promise<boolean>;
  /** The state of an action's button: busy while its action runs, and disabled while another one does. */
  button(name: string): { busy: boolean; disabled: boolean };
}

/** Runs the actions of a screen one at a time. Errors are shown as toasts by default. */
export function useActions(onError: (error: unknown) => void = toastError): Actions {
  const [running, setRunning] = useState<string | null>(null);
  const isRunning = useRef(false);
  return {
    isBusy: running !== null,
    running,
    async run(name, action) {
      if (isRunning.current) return false;
      isRunning.current = true;
      setRunning(name);
      try {
        await action();
        return true;
      } catch (error) {
        onError(error);
        return false;
      } finally {
        isRunning.current = false;
        setRunning(null);
      }
    },
    button: (name) => ({ busy: running === name, disabled: running !== null && running !== name }),
  };
}
