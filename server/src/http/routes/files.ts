import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { DELETED_PATHS_MAX } from '#services/files/area/index.ts';
import { textList } from '../body.ts';
import { LargeJson } from '../large-json.ts';
import type { Route } from '../router.ts';

/** The file browser. The files themselves are sent by `raw-files.ts`. */
export function register(route: Route, engine: Engine): void {
  const { files } = engine;

  route('GET', '/api/files', async ({ query, user }) =>
    LargeJson.from(await files.list(query.get('path') ?? '', user)),
  );

  route('POST', '/api/files/delete', ({ body, user }) => {
    const paths = textList(body, 'paths', { cutTo: DELETED_PATHS_MAX });
    if (!paths?.length) throw new HttpError(400, 'paths fehlt');
    return files.delete(paths, user);
  });
}
