import type {
  AppRequestDecision,
  MissionDecision,
  PlanDecision,
  ProjectDecision,
  RoundDecision,
  RoutineDecision,
  SettingDecision,
  SkillDecision,
} from '@norv/shared/api/cards';
import type { AgentProposal, DepartmentProposal } from '@norv/shared/records/agent';
import type { GrantScope } from '@norv/shared/records/approval';
import { fileAddress, get, post } from './requests.ts';

/** Decisions on the cards of messages. `id` is the message's id. */
export const cards = {
  mailFileUrl: (id: string, n: number, download = false) =>
    fileAddress('/api/messages/:id/file', { id, n, download }),
  accept: (id: string, changes?: Partial<AgentProposal>) =>
    post('/api/messages/:id/accept', { id }, { changes }),
  acceptTeam: (id: string, team: { proposals?: AgentProposal[]; departments?: DepartmentProposal[] }) =>
    post('/api/messages/:id/accept-team', { id }, team),
  dismiss: (id: string) => post('/api/messages/:id/dismiss', { id }),
  trust: (id: string, decision: 'accept' | 'dismiss') =>
    post('/api/messages/:id/trust', { id }, { decision }),
  approve: (id: string, input?: Record<string, unknown>, scope?: GrantScope) =>
    post('/api/messages/:id/approve', { id }, { input, scope }),
  reject: (id: string, rationale?: string) => post('/api/messages/:id/reject', { id }, { rationale }),
  answer: (id: string, answer: string) => post('/api/messages/:id/answer', { id }, { answer }),
  explainApproval: (id: string) => post('/api/messages/:id/explain', { id }),
  decideSetting: (id: string, decision: SettingDecision) =>
    post('/api/messages/:id/setting', { id }, decision),
  markSeen: (id: string) => post('/api/messages/:id/seen', { id }),
  react: (id: string, emoji: string) => post('/api/messages/:id/reactions', { id }, { emoji }),
  undoLesson: (id: string) => post('/api/messages/:id/lesson/undo', { id }),
  applyVoices: (id: string, choice: { agentIds?: string[]; dismiss?: boolean }) =>
    post('/api/messages/:id/voices', { id }, choice),
  decideProjectProposal: (id: string, decision: ProjectDecision) =>
    post('/api/messages/:id/project', { id }, decision),
  decideRoundProposal: (id: string, decision: RoundDecision) =>
    post('/api/messages/:id/round', { id }, decision),
  decideRoutine: (id: string, decision: RoutineDecision) =>
    post('/api/messages/:id/routine', { id }, decision),
  decideSkills: (id: string, decision: SkillDecision) => post('/api/messages/:id/skills', { id }, decision),
  decidePlan: (id: string, decision: PlanDecision) => post('/api/messages/:id/plan', { id }, decision),
  decideMission: (id: string, decision: MissionDecision) =>
    post('/api/messages/:id/mission', { id }, decision),
  decideAppRequest: (id: string, decision: AppRequestDecision) =>
    post('/api/messages/:id/app-request', { id }, decision),
  dismissSignIn: (id: string) => post('/api/messages/:id/sign-in/dismiss', { id }),
  needsYou: () => get('/api/needs-you'),
};
