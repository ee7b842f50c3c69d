import type { Connection } from '@norv/shared/records/apps';
import type { AppMatch } from '@norv/shared/records/cards';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { type SignInTarget, signInTarget } from '../../widgets/records/tools.tsx';

export interface Accounts {
  /** The accounts to choose from; empty when there is nothing to choose. */
  accounts: readonly SignInTarget[];
  /** The connection that would be unlocked. */
  chosen: string | null;
  choose: (connectionId: string) => void;
  /** False until the connections were looked up once. */
  ready: boolean;
  /** Replaces the list with connections that the caller has loaded. */
  update: (connections: readonly Connection[]) => void;
}

/**
 * The accounts that a request can refer to, and the chosen one. The daemon may change the match while the card is
 * open, so only the person's own choice is stored, and it counts only while it is offered.
 */
export function useAccounts(match: AppMatch, open: boolean): Accounts {
  const [choice, choose] = useState<string>();
  // Loaded connections are valid only for the match for which they were requested.
  const key = JSON.stringify(match);
  const [loaded, setLoaded] = useState<{ key: string; connections: readonly Connection[] | null }>();
  const known = loaded?.key === key ? loaded : undefined;
  const refreshes = open && match.kind === 'connection';

  useEffect(() => {
    if (!refreshes) return;
    let current = true;
    const take = (connections: readonly Connection[] | null) => {
      if (current) setLoaded({ key, connections });
    };
    // When the request fails, the card uses the accounts that it came with.
    api.apps().then(
      ({ connections }) => take(connections),
      () => take(null),
    );
    return () => {
      current = false;
    };
  }, [refreshes, key]);

  const accounts = accountsOf(match, known?.connections ?? null);
  return {
    accounts,
    chosen: chosenAccount(match, accounts, choice),
    choose,
    ready: match.kind !== 'connection' || known !== undefined,
    update: (connections) => setLoaded({ key, connections }),
  };
}

export function activeAccounts(appId: string, connections: readonly Connection[]): Connection[] {
  return connections.filter((connection) => connection.appId === appId && connection.status === 'active');
}

function accountsOf(match: AppMatch, connections: readonly Connection[] | null): readonly SignInTarget[] {
  if (match.kind === 'search') return [];
  const given = match.kind === 'connection' ? (match.accounts ?? []) : [];
  if (!connections) return given;
  const appId =
    match.kind === 'catalog' ? match.appId : connections.find(({ id }) => id === match.connectionId)?.appId;
  if (!appId) return given;
  const active = activeAccounts(appId, connections);
  return active.length > 1 ? active.map(signInTarget) : [];
}

function chosenAccount(
  match: AppMatch,
  accounts: readonly SignInTarget[],
  choice: string | undefined,
): string | null {
  const offered = (id: string | undefined) => accounts.some(({ connectionId }) => connectionId === id);
  if (choice && offered(choice)) return choice;
  const matched = match.kind === 'connection' ? match.connectionId : null;
  if (matched && (accounts.length === 0 || offered(matched))) return matched;
  return accounts[0]?.connectionId ?? null;
}
