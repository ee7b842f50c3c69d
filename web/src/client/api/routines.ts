/*
 * Maps the calls about an agent's routines, heartbeat and artifact schedules to their routes. In
 * the agent routes `id` is the agent's, in the others that of the routine or commitment.
 * Cancelling a commitment is the one call that goes through `wish`.
 */
import type { RoutineChanges } from '@norv/shared/api/routines';
import { promiseKey, wish } from '../wishes/index.ts';
import { get, patch, post, remove } from './requests.ts';

export const routines = {
  heartbeat: (id: string) => get('/api/agents/:id/heartbeat', { id }),
  routines: (id: string) => get('/api/agents/:id/routines', { id }),
  artifactSchedules: (id: string) => get('/api/agents/:id/artifact-schedules', { id }),
  updateRoutine: (id: string, changes: RoutineChanges) => patch('/api/routines/:id', { id }, changes),
  endRoutine: (id: string) => remove('/api/routines/:id', { id }),
  routineRuns: (id: string) => get('/api/routines/:id/runs', { id }),
  routineWebhook: (id: string) => get('/api/routines/:id/webhook', { id }),
  // Differs from `routineWebhook` only in the method, so mixing them up would renew instead of
  // read.
  renewRoutineWebhook: (id: string) => post('/api/routines/:id/webhook', { id }),
  routineEvents: (id: string) => get('/api/routines/:id/events', { id }),
  testRoutine: (id: string, content?: string) => post('/api/routines/:id/test', { id }, { content }),
  cancelCommitment: (id: string) => wish(promiseKey(id), 'Absagen')('/api/commitments/:id/cancel', { id }),
};
