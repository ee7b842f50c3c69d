import { errorText } from '@norv/shared/errors';
import type { CatalogApp } from '@norv/shared/records/apps';
import { counted } from '@norv/shared/text';
import { useEffect, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { noteChangedConnections } from '../changes.ts';
import { closeOAuthPopup, openOAuthPopup } from '../sign-in/popup.ts';
import { signInConnection } from '../sign-in/sign-in.ts';
import { type ConnectForm, connectionRequest, usesOAuth } from './form.ts';

const SHOW_FAILED_TEST_MS = 2500;

export type ConnectPhase = 'ready' | 'running' | 'signing-in' | 'error';

export interface Connecting {
  phase: ConnectPhase;
  error: string | null;
  setError: (error: string | null) => void;
  /**
   * Creates the connection, signs in if necessary, and tests it. Call this directly in the click handler, because it
   * opens a popup.
   */
  connect: (form: ConnectForm) => void;
}

/**
 * Connects an app. `onDone` gets the new connection, but is never called after the dialog was closed. Closing the
 * dialog during a sign-in cancels it and removes the connection.
 */
export function useConnect(app: CatalogApp | undefined, onDone: (connectionId: string) => void): Connecting {
  const [phase, setPhase] = useState<ConnectPhase>('ready');
  const [error, setError] = useState<string | null>(null);
  const closing = useRef<AbortController>(null);
  const newestRun = useRef(0);
  useEffect(() => {
    const controller = new AbortController();
    closing.current = controller;
    return () => controller.abort(new Error('Abgebrochen.'));
  }, []);

  async function run(form: ConnectForm, popup: Window | null, signal: AbortSignal): Promise<void> {
    newestRun.current += 1;
    const number = newestRun.current;
    const isOAuth = usesOAuth(form, app);
    const { id } = await api.connect(connectionRequest(form, app));
    if (isOAuth) {
      try {
        signal.throwIfAborted();
        await signInConnection(id, popup, signal);
      } catch (failure) {
        await removeUnlessSignedIn(id);
        throw failure;
      }
      setPhase('running');
    }

    const connection = await api.checkConnection(id).then(
      (answer) => answer.connection,
      (failure: unknown) => ({ health: 'error' as const, healthMessage: errorText(failure) }),
    );
    if (connection.health !== 'ok' || !('name' in connection)) {
      setPhase('error');
      const reason = (connection.healthMessage ?? connection.health).replace(/\.$/, '');
      setError(
        `Verbunden, aber der Test ist fehlgeschlagen: ${reason}. Du kannst es im Detail erneut versuchen.`,
      );
      await new Promise((resolve) => setTimeout(resolve, SHOW_FAILED_TEST_MS));
    } else {
      toast.success(
        `${connection.name} verbunden — ${counted(connection.toolCount, 'Werkzeug', 'Werkzeuge')}`,
      );
      const account = connection.oauth?.account;
      if (app && app.connectionCount > 0 && account) await warnOfSameAccount(app.id, id, account);
    }
    // The person may have tried again after a failed test. In that case the newer attempt closes the dialog.
    if (signal.aborted || number !== newestRun.current) noteChangedConnections();
    else onDone(id);
  }

  function connect(form: ConnectForm): void {
    const signal = closing.current?.signal;
    if (!signal) return;
    const isOAuth = usesOAuth(form, app);
    const popup = isOAuth ? openOAuthPopup() : null;
    setPhase(isOAuth ? 'signing-in' : 'running');
    setError(null);
    run(form, popup, signal).catch((failure: unknown) => {
      if (isOAuth) closeOAuthPopup(popup);
      setPhase('error');
      setError(errorText(failure));
    });
  }

  return { phase, error, setError, connect };
}

/** Removes the connection after a cancelled sign-in, unless the sign-in has succeeded at the last moment. */
async function removeUnlessSignedIn(connectionId: string): Promise<void> {
  try {
    const { connection } = await api.connection(connectionId);
    if (!connection.oauth?.signedIn) await api.removeConnection(connectionId);
  } catch {
    // The person can still remove the connection in the list.
  }
}

async function warnOfSameAccount(appId: string, connectionId: string, account: string): Promise<void> {
  const connections = await api.apps().then(
    (answer) => answer.connections,
    () => [],
  );
  const same = connections.find(
    (other) => other.id !== connectionId && other.appId === appId && other.oauth?.account === account,
  );
  if (same) toast(`${account} ist schon als „${same.name}“ verbunden.`);
}
