import type { ComputerUseStatus, InstalledApp } from '@norv/shared/computer-use/settings';
import type { Computer } from '@norv/shared/records/computer';
import { fileAddress } from './requests.ts';
import { type Done, get, post } from './untyped-requests.ts';

export const computers = {
  startComputer: (agentId: string) => post<Computer>(`/api/computer/${agentId}/start`),
  stopComputer: (agentId: string) => post<Computer>(`/api/computer/${agentId}/stop`),
  takeover: (agentId: string) => post<Computer>(`/api/computer/${agentId}/takeover`),
  handBack: (agentId: string, note = '') => post<Computer>(`/api/computer/${agentId}/hand-back`, { note }),
  resetProfile: (agentId: string) => post<Computer>(`/api/computer/${agentId}/reset-profile`),
  resetFiles: (agentId: string) => post<Computer>(`/api/computer/${agentId}/reset-files`),
  screenUrl: (id: string) => fileAddress('/api/screens/:id', { id }),
  /** The page that shows the computer's screen live. The viewer can operate the computer only with `control`. */
  viewUrl: (agentId: string, control = false) => `/computer/${agentId}/view?view_only=${control ? 0 : 1}`,
  computerUseStatus: () => get<ComputerUseStatus>('/api/computer-use/status'),
  computerUseControl: (action: 'pause' | 'resume' | 'stop' | 'permissions') =>
    post<Done>('/api/computer-use/control', { action }),
  computerUseApps: () =>
    get<{ source: 'helper' | 'local' | null; device?: string | null; apps: InstalledApp[] }>(
      '/api/computer-use/apps',
    ),
};
