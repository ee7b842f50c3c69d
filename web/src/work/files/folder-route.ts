import type { Route } from '../../client/router.ts';

/** The address of a folder; the top has no path. */
export function folderRoute(path: string): Route {
  return path ? { section: 'files', id: encodeURIComponent(path) } : { section: 'files' };
}
