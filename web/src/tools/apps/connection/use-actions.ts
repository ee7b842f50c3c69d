import { errorText } from '@norv/shared/errors';
import type { Connection, Tool } from '@norv/shared/records/apps';
import { useEffect, useEffectEvent, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { keepEqual } from '../../../client/loading/keep-equal.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { toast } from '../../../ui/layers/toast.tsx';

interface ConnectionData {
  connection: Connection;
  tools: Tool[];
}

export interface ConnectionActions {
  data: ConnectionData | undefined;
  error: string | null;
  setError: (error: string | null) => void;
  reload: () => void;
  /** Runs a change. An error is shown in the dialog, and after a success the connection is loaded again. */
  act: (action: () => Promise<unknown>, success?: string) => Promise<boolean>;
}

/**
 * Loads one connection and runs changes of it. `onLost` is called when it can't be loaded, for example after it was
 * removed.
 */
export function useConnectionActions(id: string, onLost: () => void): ConnectionActions {
  const [kept, setKept] = useState<ConnectionData>();
  const [error, setError] = useState<string | null>(null);
  const { data, error: loadError, reload } = useLoaded(`connection ${id}`, () => api.connection(id));
  // Keep the identity of unchanged tools, so that only changed rows render again. A connection may have hundreds.
  const current = data && keepEqual(kept, data);
  if (current !== kept) setKept(current);

  const lose = useEffectEvent((reason: string) => {
    toast.error(reason);
    onLost();
  });
  const isLost = !data && loadError !== null;
  useEffect(() => {
    if (isLost) lose(loadError);
  }, [isLost, loadError]);

  async function act(action: () => Promise<unknown>, success?: string): Promise<boolean> {
    setError(null);
    try {
      await action();
    } catch (failure) {
      setError(errorText(failure));
      return false;
    }
    if (success) toast.success(success);
    reload();
    return true;
  }
  return { data: current, error, setError, reload, act };
}
