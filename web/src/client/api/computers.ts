/*
 * Starts, stops and resets the computers of agents, hands control back and forth between person
 * and agent, and controls the computer-use helper. `screenUrl` and `viewUrl` only build addresses;
 * the other members send a request.
 */
import type { HelperControl } from '@norv/shared/computer-use/settings';
import { fileAddress, get, post } from './requests.ts';

export const computers = {
  startComputer: (agent: string) => post('/api/computer/:agent/start', { agent }),
  stopComputer: (agent: string) => post('/api/computer/:agent/stop', { agent }),
  takeover: (agent: string) => post('/api/computer/:agent/takeover', { agent }),
  // `takeover` is the counterpart. The note defaults to an empty string, so the body has the field
  // even when the person writes nothing.
  handBack: (agent: string, note = '') => post('/api/computer/:agent/hand-back', { agent }, { note }),
  resetProfile: (agent: string) => post('/api/computer/:agent/reset-profile', { agent }),
  resetFiles: (agent: string) => post('/api/computer/:agent/reset-files', { agent }),
  screenUrl: (id: string) => fileAddress('/api/screens/:id', { id }),
  /** The page that shows the computer's screen live. The viewer can operate the computer only with `control`. */
  viewUrl: (agentId: string, control = false) => `/computer/${agentId}/view?view_only=${control ? 0 : 1}`,
  computerUseStatus: () => get('/api/computer-use/status'),
  computerUseControl: (action: HelperControl) => post('/api/computer-use/control', { action }),
  computerUseApps: () => get('/api/computer-use/apps'),
};
