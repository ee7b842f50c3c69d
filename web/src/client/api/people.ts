import type { PairingCode } from '@norv/shared/records/pairing';
import type { OwnerProfile, User } from '@norv/shared/records/state';
import { type Done, get, patch, post, put, remove } from './untyped-requests.ts';

export const people = {
  people: () => get<{ id: string; name: string | null }[]>('/api/people'),
  setOwner: (profile: OwnerProfile) => put<OwnerProfile>('/api/owner', profile),
  users: () => get<User[]>('/api/users'),
  inviteUser: (name: string) => post<{ user: User; code: PairingCode }>('/api/users', { name }),
  userPairingCode: (userId: string) => post<PairingCode>(`/api/users/${userId}/pairing-code`, {}),
  renameUser: (userId: string, name: string) => patch<User | null>(`/api/users/${userId}`, { name }),
  removeUser: (userId: string) => remove<Done>(`/api/users/${userId}`),
};
