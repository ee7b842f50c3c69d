/*
 * Lists missions, shows a single one and stops one. Showing and stopping both answer through
 * `missionView`, so a client gets the same shape from either.
 */
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { stopMission } from '#services/missions/decide.ts';
import { missionView } from '#services/missions/index.ts';
import { readMission } from '#services/missions/rows.ts';
import type { Route } from '../router.ts';

export function register(route: Route, engine: Engine): void {
  const { store, missions } = engine;

  route('GET', '/api/missions', ({ user }) => missions.list(user));

  route('GET', '/api/missions/:id', ({ params }) => {
    const mission = readMission(store, params.id);
    if (!mission) throw new HttpError(404, 'Vorhaben nicht gefunden');
    return missionView(mission);
  });

  // The answer is built from what `stopMission` returns, without reading the mission a second
  // time.
  route('POST', '/api/missions/:id/stop', ({ params, user }) =>
    missionView(stopMission(engine, params.id, user)),
  );
}
