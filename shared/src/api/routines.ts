import type { ArtifactScheduleRef } from '../records/artifact.ts';
import type { Commitment, Routine, RoutineEvent, RoutineRun } from '../records/routine.ts';
import type { Timestamp } from '../records/timestamp.ts';

/** Routines with their webhooks, and the commitments and check-ins of agents. Lists contain no ended routines. */
export interface RoutineRoutes {
  'GET /api/routines': { answer: Routine[] };
  'PATCH /api/routines/:id': { body: RoutineChanges; answer: Routine };
  /** Ends the routine for good. */
  'DELETE /api/routines/:id': { answer: Routine };
  'GET /api/routines/:id/runs': { answer: RoutineRun[] };

  /** The newest calls of the webhook. */
  'GET /api/routines/:id/events': { answer: RoutineEvent[] };
  'GET /api/routines/:id/webhook': { answer: RoutineWebhook };
  /** Creates a new token, which invalidates the old address immediately. */
  'POST /api/routines/:id/webhook': { answer: RoutineWebhook };
  /** Calls the webhook as another service would, by default with an example. */
  'POST /api/routines/:id/test': { body: { content?: string }; answer: AcceptedCall };

  'GET /api/agents/:id/routines': { answer: Routine[] };
  /** The schedules of live artifacts that wake the agent. */
  'GET /api/agents/:id/artifact-schedules': { answer: ArtifactScheduleRef[] };
  'GET /api/agents/:id/heartbeat': { answer: HeartbeatInfo & { commitments: Commitment[] } };
  'POST /api/commitments/:id/cancel': { answer: Commitment };
}

export type RoutineChanges = Partial<
  Pick<Routine, 'title' | 'schedule' | 'text' | 'alsoAtNight' | 'maxPerDay'>
> & { status?: 'active' | 'paused' };

/** A webhook's address, for people who may know it. */
export interface RoutineWebhook {
  /** The address, including its secret token. */
  url: string;
  /** Whether only the local network can reach the address. */
  local: boolean;
  hint: string | null;
}

/** The answer to an accepted call of a routine's webhook. */
export interface AcceptedCall {
  ok: true;
  /** The id of the stored event. */
  event: string;
}

/** An agent's regular check-ins. */
export interface HeartbeatInfo {
  /** The schedule, or "off". */
  schedule: string;
  last: Timestamp | null;
  next: Timestamp | null;
  /** Whether check-ins are suspended because nobody replied to the last reports. */
  paused: boolean;
}
