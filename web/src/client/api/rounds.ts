import type { Chat } from '@norv/shared/records/chat';
import type { GroupLimits, GroupMode } from '@norv/shared/records/round';
import { type Done, patch, post, remove } from './untyped-requests.ts';

/** The settings of a new round. A work round needs a lead and a goal. */
export interface NewRound {
  title?: string;
  memberIds?: string[];
  leadId?: string | null;
  peopleIds?: string[];
  projectId?: string | null;
  mode?: GroupMode;
  goal?: string | null;
  deadline?: string | null;
}

export interface RoundChanges {
  title?: string;
  leadId?: string | null;
  limits?: Partial<GroupLimits>;
  mode?: GroupMode;
  goal?: string | null;
  deadline?: string | null;
}

export const rounds = {
  createGroup: (round: NewRound) => post<Chat>('/api/groups', round),
  updateGroup: (chatId: string, changes: RoundChanges) => patch<Chat>(`/api/groups/${chatId}`, changes),
  addGroupMember: (chatId: string, agentId: string) =>
    post<Chat>(`/api/groups/${chatId}/members`, { agentId }),
  removeGroupMember: (chatId: string, agentId: string) =>
    remove<Chat>(`/api/groups/${chatId}/members/${agentId}`),
  muteGroupMember: (chatId: string, agentId: string, muted: boolean) =>
    patch<Chat>(`/api/groups/${chatId}/members/${agentId}`, { muted }),
  addGroupPerson: (chatId: string, userId: string) => post<Chat>(`/api/groups/${chatId}/people`, { userId }),
  /** Removes a person. Returns the round, or only `ok` if the caller has left it. */
  removeGroupPerson: (chatId: string, userId: string) =>
    remove<Chat | Done>(`/api/groups/${chatId}/people/${userId}`),
  resumeGroup: (chatId: string, action: 'continue' | 'lead' | 'stop') =>
    post<Chat>(`/api/groups/${chatId}/resume`, { action }),
  continueGroupWithoutMe: (chatId: string) => post<Chat>(`/api/groups/${chatId}/continue-without-me`),
  dismissGroupWait: (chatId: string) => post<Chat>(`/api/groups/${chatId}/dismiss`),
  stopGroup: (chatId: string) => post<{ stopped: boolean }>(`/api/groups/${chatId}/stop`),
  pauseGroup: (chatId: string) => post<Chat>(`/api/groups/${chatId}/pause`),
  /** Returns the direct conversation with another person, and creates it if there is none. */
  openDm: (userId: string) => post<Chat>('/api/dms', { userId }),
};
