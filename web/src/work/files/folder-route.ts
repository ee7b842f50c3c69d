import type { Route } from '../../client/router.ts';

/** The route of a folder. The top folder has no path. */
export function folderRoute(path: string): Route {
  return path ? { section: 'files', id: encodeURIComponent(path) } : { section: 'files' };
}
