import type { MachineName } from '@norv/shared/machine-name';
import type { AppState, UpdateInfo } from '@norv/shared/records/state';
import type { RunTiming } from '@norv/shared/records/timing';
import { get } from './untyped-requests.ts';

export interface DaemonVersion {
  version: string;
  /** The version of the JSON interface. */
  api: number;
  mode: 'local' | 'server' | 'node';
  /** The word for the daemon's machine in texts. Older daemons leave it out and run on a Mac. */
  machine?: MachineName;
  visibility: 'open' | 'hidden' | 'invisible';
}

export const system = {
  state: () => get<AppState>('/api/state'),
  version: () => get<DaemonVersion>('/api/version'),
  health: () => get<{ ok: true; version: string }>('/api/health'),
  /** Whether a newer daemon can be installed. Older daemons return only `available`. */
  update: () => get<Partial<UpdateInfo>>('/api/update'),
  runTimings: (limit = 20) => get<RunTiming[]>(`/api/runs/timings?limit=${limit}`),
};
