import type { ArtifactScheduleRef } from '@norv/shared/records/artifact';
import type { Commitment, Routine, RoutineEvent, RoutineRun } from '@norv/shared/records/routine';
import { get, patch, post, remove } from './untyped-requests.ts';

/** An agent's regular check-ins and its open commitments. */
export interface AgentHeartbeat {
  /** The schedule of the check-ins, or "off". */
  schedule: string;
  last: string | null;
  next: string | null;
  paused: boolean;
  commitments: Commitment[];
}

export interface RoutineWebhook {
  /** The address, including its secret token. */
  url: string;
  /** Whether the address is reachable only from the local network. */
  local: boolean;
  hint: string | null;
}

export type RoutineChanges = Partial<
  Pick<Routine, 'title' | 'schedule' | 'text' | 'alsoAtNight' | 'maxPerDay'>
> & { status?: 'active' | 'paused' };

export const routines = {
  heartbeat: (agentId: string) => get<AgentHeartbeat>(`/api/agents/${agentId}/heartbeat`),
  routines: (agentId: string) => get<Routine[]>(`/api/agents/${agentId}/routines`),
  artifactSchedules: (agentId: string) =>
    get<ArtifactScheduleRef[]>(`/api/agents/${agentId}/artifact-schedules`),
  updateRoutine: (routineId: string, changes: RoutineChanges) =>
    patch<Routine>(`/api/routines/${routineId}`, changes),
  endRoutine: (routineId: string) => remove<Routine>(`/api/routines/${routineId}`),
  routineRuns: (routineId: string) => get<RoutineRun[]>(`/api/routines/${routineId}/runs`),
  routineWebhook: (routineId: string) => get<RoutineWebhook>(`/api/routines/${routineId}/webhook`),
  /** Creates a new token, which invalidates the old address immediately. */
  renewRoutineWebhook: (routineId: string) => post<RoutineWebhook>(`/api/routines/${routineId}/webhook`),
  routineEvents: (routineId: string) => get<RoutineEvent[]>(`/api/routines/${routineId}/events`),
  testRoutine: (routineId: string, content?: string) =>
    post<{ ok: true; event: string }>(`/api/routines/${routineId}/test`, content ? { content } : {}),
  cancelCommitment: (commitmentId: string) => post<Commitment>(`/api/commitments/${commitmentId}/cancel`),
};
