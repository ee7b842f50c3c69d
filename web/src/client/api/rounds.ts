/*
 * Maps the calls about rounds to their routes: creating them, their members and people, and how
 * they go on. Changes to members are sent directly. Starting a work round and steering one go
 * through `wish`, and the steering calls share one key per round, so that a later one can replace
 * an earlier one.
 */
import type { NewRound, RoundChanges } from '@norv/shared/api/rounds';
import { stopKey, type WishName, wish } from '../wishes/index.ts';
import { get, patch, post, remove } from './requests.ts';

/** Wishes about how a round goes on. The last one counts, also if it is a stop. */
const steer = (id: string, name: WishName) => wish(stopKey(id), name);

export const rounds = {
  createGroup: (round: NewRound) => post('/api/groups', round),
  /** Creates a work round, whose agents begin at once. */
  startWorkRound: (id: string, round: NewRound) => wish(id, 'Arbeitsrunde')('/api/groups', { ...round, id }),
  updateGroup: (id: string, changes: RoundChanges) => patch('/api/groups/:id', { id }, changes),
  addGroupMember: (id: string, agentId: string) => post('/api/groups/:id/members', { id }, { agentId }),
  // Both ids are in the path, so this removal needs no body.
  removeGroupMember: (id: string, agentId: string) =>
    remove('/api/groups/:id/members/:agentId', { id, agentId }),
  groupMemberLosses: (id: string, agentId: string) =>
    get('/api/groups/:id/members/:agentId/losses', { id, agentId }),
  // Mutes and unmutes with the same call, depending on `muted`.
  muteGroupMember: (id: string, agentId: string, muted: boolean) =>
    patch('/api/groups/:id/members/:agentId', { id, agentId }, { muted }),
  addGroupPerson: (id: string, userId: string) => post('/api/groups/:id/people', { id }, { userId }),
  removeGroupPerson: (id: string, userId: string) => remove('/api/groups/:id/people/:userId', { id, userId }),
  groupPersonLosses: (id: string, userId: string) =>
    get('/api/groups/:id/people/:userId/losses', { id, userId }),
  // The action is sent unchanged, but it also chooses the name of the wish: 'stop' gives 'Stopp',
  // while 'continue' and 'lead' both give 'Fortsetzen'.
  resumeGroup: (id: string, action: 'continue' | 'lead' | 'stop') =>
    steer(id, action === 'stop' ? 'Stopp' : 'Fortsetzen')('/api/groups/:id/resume', { id }, { action }),
  continueGroupWithoutMe: (id: string) =>
    steer(id, 'Fortsetzen')('/api/groups/:id/continue-without-me', { id }),
  dismissGroupWait: (id: string) => steer(id, 'Entscheidung')('/api/groups/:id/dismiss', { id }),
  pauseGroup: (id: string) => steer(id, 'Anhalten')('/api/groups/:id/pause', { id }),
  openDm: (userId: string) => post('/api/dms', { userId }),
};
