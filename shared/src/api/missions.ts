import type { MissionView } from '../records/mission.ts';

/** Missions, which are large pieces of work that the CEO has planned in steps. */
export interface MissionRoutes {
  /** The newest missions, without plans that a new one has replaced. */
  'GET /api/missions': { answer: MissionView[] };
  'GET /api/missions/:id': { answer: MissionView };
  'POST /api/missions/:id/stop': { answer: MissionView };
}
