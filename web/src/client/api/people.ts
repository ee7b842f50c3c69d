/*
 * Maps calls about the owner and the users to their routes, where a user's id fills the path and
 * other values form the body.
 */
import type { OwnerProfile } from '@norv/shared/records/state';
import { get, patch, post, put, remove } from './requests.ts';

export const people = {
  people: () => get('/api/people'),
  setOwner: (profile: OwnerProfile) => put('/api/owner', profile),
  users: () => get('/api/users'),
  inviteUser: (name: string) => post('/api/users', { name }),
  // `directUrl` is optional, so the body may carry it as undefined.
  userPairingCode: (id: string, directUrl?: string) =>
    post('/api/users/:id/pairing-code', { id }, { directUrl }),
  renameUser: (id: string, name: string) => patch('/api/users/:id', { id }, { name }),
  removeUser: (id: string) => remove('/api/users/:id', { id }),
  userLosses: (id: string) => get('/api/users/:id/losses', { id }),
};
