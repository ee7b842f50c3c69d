import type { Agent, AgentProposal, DepartmentProposal } from '@norv/shared/records/agent';
import type { GrantScope } from '@norv/shared/records/approval';
import type { AccessScope } from '@norv/shared/records/apps';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Department, ProjectDecision } from '@norv/shared/records/project';
import type { RoutineDecision } from '@norv/shared/records/routine';
import { get, post } from './untyped-requests.ts';

export interface SettingDecision {
  decision: 'apply' | 'reject';
  /** The edited wording of a fact. */
  fact?: string;
  /** Edited values, by field. */
  new?: Record<string, string>;
  /** Who can use the remembered fact. `section` is the section of the personal notes that it goes to. */
  scope?: 'person' | 'norv' | 'agent';
  section?: string;
}

export interface RoundDecision {
  decision: 'create' | 'reject';
  title?: string;
  members?: string[];
  leadId?: string | null;
  kickoff?: string;
}

export interface AppRequestDecision {
  decision: 'grant' | 'reject';
  /** The connection to grant, or null if none exists yet. */
  connectionId?: string | null;
  scope?: AccessScope;
  rationale?: string;
}

/** Decisions on the cards of messages. Unless the type says otherwise, they return the changed message. */
export const cards = {
  accept: (messageId: string, changes?: Partial<AgentProposal>) =>
    post<{ agent: Agent; chat: Chat }>(`/api/messages/${messageId}/accept`, { changes }),
  acceptTeam: (
    messageId: string,
    team: { proposals?: AgentProposal[]; departments?: DepartmentProposal[] },
  ) => post<{ agents: Agent[]; departments: Department[] }>(`/api/messages/${messageId}/accept-team`, team),
  dismiss: (messageId: string) => post<Message>(`/api/messages/${messageId}/dismiss`),
  trust: (messageId: string, decision: 'accept' | 'dismiss') =>
    post<Message>(`/api/messages/${messageId}/trust`, { decision }),
  approve: (messageId: string, input?: Record<string, unknown>, scope?: GrantScope) =>
    post<Message>(`/api/messages/${messageId}/approve`, {
      ...(input !== undefined && { input }),
      ...(scope && { scope }),
    }),
  reject: (messageId: string, rationale?: string) =>
    post<Message>(`/api/messages/${messageId}/reject`, { rationale }),
  answer: (messageId: string, answer: string) =>
    post<Message>(`/api/messages/${messageId}/answer`, { answer }),
  explainApproval: (messageId: string) => post<{ message: Message }>(`/api/messages/${messageId}/explain`),
  decideSetting: (messageId: string, decision: SettingDecision) =>
    post<Message>(`/api/messages/${messageId}/setting`, decision),
  markSeen: (messageId: string) => post<Message>(`/api/messages/${messageId}/seen`),
  /** Adds the person's reaction, or removes it if it is already there. */
  react: (messageId: string, emoji: string) =>
    post<Message>(`/api/messages/${messageId}/reactions`, { emoji }),
  undoLesson: (messageId: string) => post<Message>(`/api/messages/${messageId}/lesson/undo`, {}),
  applyVoices: (messageId: string, choice: { agentIds?: string[]; dismiss?: boolean }) =>
    post<Message>(`/api/messages/${messageId}/voices`, choice),
  decideProjectProposal: (messageId: string, decision: ProjectDecision) =>
    post<Message>(`/api/messages/${messageId}/project`, decision),
  decideRoundProposal: (messageId: string, decision: RoundDecision) =>
    post<Message>(`/api/messages/${messageId}/round`, decision),
  decideRoutine: (messageId: string, decision: RoutineDecision) =>
    post<Message>(`/api/messages/${messageId}/routine`, decision),
  decideSkills: (messageId: string, decision: { decision: 'apply' | 'reject'; shared?: boolean }) =>
    post<Message>(`/api/messages/${messageId}/skills`, decision),
  decidePlan: (messageId: string, decision: { decision: 'apply' | 'change' | 'reject'; text?: string }) =>
    post<Message>(`/api/messages/${messageId}/plan`, decision),
  decideMission: (
    messageId: string,
    decision: { decision: 'continue' | 'change' | 'retry' | 'stop'; text?: string },
  ) => post<Message>(`/api/messages/${messageId}/mission`, decision),
  decideAppRequest: (messageId: string, decision: AppRequestDecision) =>
    post<Message>(`/api/messages/${messageId}/app-request`, decision),
  dismissSignIn: (messageId: string) => post<Message>(`/api/messages/${messageId}/sign-in/dismiss`),
  needsYou: () => get<Message[]>('/api/needs-you'),
};
