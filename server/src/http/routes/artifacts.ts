/*
 * Serves the list of artifacts, single artifacts with their versions, and the changes to their
 * title, members and maintainer. The list is filtered by a query that is first cleaned here, so
 * that unusable parameters widen the result and don't cause an error. Changes go to the services,
 * marked as made by a human where the service asks for it.
 */
import type { ArtifactFilter } from '@norv/shared/api/artifacts';
import type { Artifact } from '@norv/shared/records/artifact';
import { departmentScope } from '@norv/shared/team/departments';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { ArtifactQuery } from '#db/store/artifacts.ts';
import type { Engine } from '#engine/index.ts';
import { removeArtifact, renameArtifact } from '#services/artifacts/manage.ts';
import { setMaintainer, setMembers } from '#services/live/members.ts';
import { SHORTENED, text, textList } from '../body.ts';
import type { Query, Route } from '../router.ts';

/**
 * A longer search text is cut to this length, not refused.
 */
const QUERY_MAX = 200;

/** The routes that apply to all artifacts, live or not. */
export function register(route: Route, engine: Engine): void {
  const { store, live } = engine;

  route('GET', '/api/artifacts', ({ query, user }) =>
    store.artifactsFor(user, artifactQuery(engine, query, user)),
  );

  // The lookup throws for an unknown ID, so the versions are only read for an artifact that
  // exists.
  route('GET', '/api/artifacts/:id', ({ params }) => ({
    artifact: existing(engine, params.id),
    versions: store.artifactVersions(params.id),
  }));

  route('PATCH', '/api/artifacts/:id', ({ params, body }) =>
    renameArtifact(engine, params.id, text(body, 'title', SHORTENED)),
  );

  route('DELETE', '/api/artifacts/:id', ({ params }) => removeArtifact(engine, params.id));

  route('GET', '/api/artifacts/:id/members', ({ params }) => live.members(existing(engine, params.id)));

  route('PUT', '/api/artifacts/:id/members', ({ params, body }) => {
    // A missing list counts as empty, so a body with only 'add' removes nobody.
    const agents = (name: string) => textList(body, name) ?? [];
    return setMembers(live, params.id, { add: agents('add'), remove: agents('remove') }, 'human');
  });

  route('PUT', '/api/artifacts/:id/maintainer', ({ params, body }) =>
    setMaintainer(live, params.id, text(body, 'agentId'), 'human'),
  );
}

/**
 * Turns a missing artifact into a 404, so callers can use the result without a check for null.
 */
function existing({ store }: Engine, artifactId: string): Artifact {
  const artifact = store.artifact(artifactId);
  if (!artifact) throw new HttpError(404, 'Artefakt nicht gefunden');
  return artifact;
}

function artifactQuery(
  { store, departments }: Engine,
  query: Query<keyof ArtifactFilter>,
  user: string,
): ArtifactQuery {
  // A missing, empty or blank parameter becomes null: '%20' arrives as a space and is trimmed to
  // nothing.
  const given = (name: keyof ArtifactFilter) => query.get(name)?.trim() || null;
  const department = given('departmentId');
  // Number(null) is 0 and Number('x') is NaN, so || turns both into null, and an explicit 0 as
  // well. A negative number such as -5 is passed on. The department is resolved against archived
  // projects too, so their pages can still be found by it.
  return {
    agentId: given('agentId'),
    taskId: given('taskId'),
    projectId: given('projectId'),
    q: cut(given('q') ?? '', QUERY_MAX),
    live: given('live') === '1',
    department: department
      ? departmentScope(
          department,
          departments.all(),
          store.agentsFor(user),
          store.projects({ archived: true }),
        )
      : null,
    limit: Number(given('limit')) || null,
    offset: Number(given('offset')) || null,
  };
}
