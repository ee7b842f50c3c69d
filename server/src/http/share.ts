import type { Exchange, HttpContext, Taken } from './context.ts';

/** A one-time ticket for the page itself, or a link: to its frame, or to the data in it. */
export type ShareTarget = { ticket: string } | { artifactId: string; token: string; data: boolean };

export function shareTarget(path: string): ShareTarget {
  const [, ticket] = /^\/share-page\/([\w-]+)$/.exec(path) ?? [];
  if (ticket) return { ticket };
  const [, artifactId = '', token = '', data] = /^\/share\/([\w-]+)\/([\w-]+)(\/data)?\/?$/.exec(path) ?? [];
  return { artifactId, token, data: data !== undefined };
}

/** Read-only pages for whoever has their link. An address of another form comes with an empty id and token. */
export function serveShare(_exchange: Exchange, _http: HttpContext, _target: ShareTarget): Taken {
  return false;
}
