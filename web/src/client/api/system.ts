/*
 * Maps the read-only calls about the daemon's state, version, health, updates and run timings to
 * their routes.
 */
import type { UpdateInfo } from '@norv/shared/records/state';
import { get } from './requests.ts';

export const system = {
  state: () => get('/api/state'),
  version: () => get('/api/version'),
  health: () => get('/api/health'),
  /** Older daemons return only `available`. */
  update: (): Promise<Partial<UpdateInfo>> => get('/api/update'),
  // Asks for 20 runs by default.
  runTimings: (limit = 20) => get('/api/runs/timings', { limit }),
};
