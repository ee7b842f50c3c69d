/** Finds the connection or catalogue app that an agent means by a service's name. */
import type { CatalogApp, Connection } from '@norv/shared/records/apps';
import type { AppMatch } from '@norv/shared/records/cards';
import { cut } from '@norv/shared/text';

export const SERVICE_MAX = 60;

/** A score below this is no match. */
export const MIN_SCORE = 2;

/** A shorter name is part of too many others by chance. */
const MIN_CONTAINED_LENGTH = 4;

export interface FoundService {
  match: AppMatch;
  connection?: Connection;
  app?: CatalogApp;
}

/** The connections and apps that one principal sees. */
export interface Candidates {
  /** Oldest first. */
  connections: readonly Connection[];
  catalog: readonly CatalogApp[];
  /** Decides between connections whose names match equally well: the highest number wins, then the oldest one. */
  preference(connection: Connection): number;
}

/**
 * Finds the service. An existing connection is preferred to a catalogue app. Without a match, the person has to search
 * on the card.
 */
export function findService(service: string, candidates: Candidates): FoundService {
  return (
    findConnection(service, candidates) ??
    findApp(service, candidates.catalog) ?? {
      match: { kind: 'search', search: cut(service.trim(), SERVICE_MAX) },
    }
  );
}

/**
 * The best score of the names: 3 for the same name, 2 if one contains the other, else 0. The service's name may also begin
 * with the words of a search term, as "Jira Cloud" does, or be the beginning of one. Elsewhere they have words in common
 * by chance: "Mailchimp" is no mailbox, "Outlook Kalender" is not Google's calendar, and a "Datenbank" pays no bills.
 */
export function score(
  service: string,
  names: readonly (string | null | undefined)[],
  searchTerms: readonly string[] = [],
): number {
  const wanted = normalizeName(service);
  const words = service.split(/[^\p{L}\p{N}]+/u);
  const beginnings = words.map((_, index) => normalizeName(words.slice(0, index + 1).join('')));
  const points = (name: string | null | undefined, isTerm: boolean) => {
    const known = normalizeName(name ?? '');
    if (!known || !wanted) return 0;
    if (known === wanted) return 3;
    if (Math.min(known.length, wanted.length) < MIN_CONTAINED_LENGTH) return 0;
    const isMatch = isTerm
      ? beginnings.includes(known) || beginsWord(name ?? '', wanted)
      : wanted.includes(known) || known.includes(wanted);
    return isMatch ? 2 : 0;
  };
  return Math.max(
    0,
    ...names.map((name) => points(name, false)),
    ...searchTerms.map((term) => points(term, true)),
  );
}

/** Whether one of the term's words, with those after it, begins with the normalised text. */
function beginsWord(term: string, text: string): boolean {
  const words = term.split(/[^\p{L}\p{N}]+/u);
  return words.some((_, index) => normalizeName(words.slice(index).join('')).startsWith(text));
}

/** Returns a key that is equal for requests for the same service. */
export function requestKey(match: AppMatch): string {
  switch (match.kind) {
    case 'connection':
      return `v:${match.connectionId}`;
    case 'catalog':
      return `k:${match.appId}`;
    case 'search':
      return `s:${normalizeName(match.search)}`;
  }
}

/** The active connections of an app. Own servers have no app id and are never accounts of one another. */
export function activeAccounts(connections: readonly Connection[], appId: string | null): Connection[] {
  return connections.filter(
    (connection) => appId && connection.appId === appId && connection.status === 'active',
  );
}

/** The match that points to this connection, without the choice of accounts. */
export function connectionMatch({ id, name, logo, oauth }: Connection): AppMatch & { kind: 'connection' } {
  return {
    kind: 'connection',
    connectionId: id,
    name,
    logo,
    ...(oauth?.account && { account: oauth.account }),
  };
}

/** The `accounts` field of a match, which exists only if there is a choice. */
export function accountChoice(
  accounts: readonly Connection[],
): Pick<AppMatch & { kind: 'connection' }, 'accounts'> {
  if (accounts.length < 2) return {};
  return {
    accounts: accounts.map(({ id, name, oauth }) => ({
      connectionId: id,
      name,
      account: oauth?.account ?? null,
    })),
  };
}

function findConnection(
  service: string,
  { connections, catalog, preference }: Candidates,
): FoundService | null {
  const scored = connections.map((connection) => {
    const app = catalog.find(({ id }) => id === connection.appId);
    const { name, slug, appId } = connection;
    const names = [name, slug, appId, app?.name, hostName(connection)];
    const points = score(service, names, app?.searchTerms);
    return { connection, points, rank: preference(connection) };
  });
  // The sort is stable, so the oldest of equal candidates comes first.
  const [best] = scored.toSorted((a, b) => b.points - a.points || b.rank - a.rank);
  if (!best || best.points < MIN_SCORE) return null;

  const { connection } = best;
  const { appId } = connection;
  const siblings = scored.filter((other) => other !== best && appId && other.connection.appId === appId);
  const isNamed = siblings.length > 0 && siblings.every(({ points }) => points < best.points);
  const accounts = accountChoice(activeAccounts(connections, appId));
  return {
    match: { ...connectionMatch(connection), ...accounts, ...(isNamed && { named: true }) },
    connection,
  };
}

/**
 * Finds the best catalogue app. Bonuses prefer the recommended variant of an app, for example its remote server to its
 * local one.
 */
function findApp(service: string, catalog: readonly CatalogApp[]): FoundService | null {
  const scored = catalog.map((app) => {
    const bonus = (app.featured ? 0.5 : 0) + (app.available ? 0.25 : 0);
    return { app, points: score(service, [app.id, app.name], app.searchTerms) + bonus };
  });
  const [best] = scored.toSorted((a, b) => b.points - a.points);
  if (!best || best.points < MIN_SCORE) return null;
  const { app } = best;
  return { match: { kind: 'catalog', appId: app.id, name: app.name, logo: app.logo, auth: app.auth }, app };
}

/** The provider's name in the address of a remote server: "linear" for `https://mcp.linear.app/mcp`. */
function hostName({ transport, target }: Connection): string | undefined {
  if (transport !== 'http' || !URL.canParse(target)) return undefined;
  return new URL(target).hostname.replace(/^(?:www|mcp|api)\./, '').split('.')[0];
}

/** Keeps only ASCII letters and digits, without accents. A name that has none is compared in lower case instead. */
function normalizeName(name: string): string {
  const lower = name.trim().toLowerCase();
  return lower.normalize('NFKD').replace(/[^a-z0-9]/g, '') || lower;
}
