/*
 * Registers routes that cancel commitments, report an agent's heartbeat, list and delete files,
 * and show or stop missions. The handlers read path, query or body, pass the work to the engine or
 * its services, and answer with an HttpError when a record or a required field is missing.
 */
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { DELETED_PATHS_MAX } from '#services/files/area/index.ts';
import { missionView } from '#services/missions/index.ts';
import { textList } from '../body.ts';
import { LargeJson } from '../large-json.ts';
import { queryOf } from '../request.ts';
import type { Route } from '../router.ts';

/** Commitments, check-ins of agents, the file browser and missions. */
export function register(route: Route, engine: Engine): void {
  const { store, files, missions } = engine;

  route('POST', '/api/commitments/:id/cancel', ({ params }) => engine.cancelCommitment(params.id));

  route('GET', '/api/agents/:id/heartbeat', ({ params, user }) => {
    const agent = store.agent(params.id);
    if (!agent) throw new HttpError(404, 'Agent nicht gefunden');
    const open = store.commitments({ agentId: agent.id, status: 'open' });
    // The heartbeat describes the agent as a whole, but its open commitments can come from chats
    // this person can't see, so those are left out.
    return {
      ...engine.heartbeat.info(agent),
      commitments: open.filter(({ chatId }) => store.canSee(chatId, user)),
    };
  });

  route('GET', '/api/files', async ({ req, user }) =>
    LargeJson.from(await files.list(queryOf(req).get('path') ?? '', user)),
  );

  route('POST', '/api/files/delete', ({ body, user }) => {
    const paths = textList(body, 'paths', { cutTo: DELETED_PATHS_MAX });
    // An empty list counts as missing, so files.delete is never called without a path.
    if (!paths?.length) throw new HttpError(400, 'paths fehlt');
    return files.delete(paths, user);
  });

  route('GET', '/api/missions', ({ user }) => missions.list(user));

  route('GET', '/api/missions/:id', ({ params }) => {
    const mission = missions.mission(params.id);
    if (!mission) throw new HttpError(404, 'Vorhaben nicht gefunden');
    return missionView(mission);
  });

  route('POST', '/api/missions/:id/stop', ({ params, user }) =>
    missionView(missions.stopMission(params.id, user)),
  );
}
