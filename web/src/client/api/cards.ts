/*
 * Sends what a person does with the cards in messages. Decisions go through `wish` under a key
 * made from the message's id, so a later decision on the same card replaces one that is still
 * being repeated, whichever member sent it. Calls that decide nothing, such as explaining an
 * approval, reacting or marking as seen, use a plain `post` and are tried once by the caller.
 */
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
import type { Message } from '@norv/shared/records/message';
import { cardKey, type WishName, wish } from '../wishes/index.ts';
import { fileAddress, get, post } from './requests.ts';

/** A person's decision on a card. It is repeated until it has arrived, or another one takes its place. */
const decide = (id: string, name: WishName = 'Entscheidung') => wish(cardKey(id), name);

/** Decisions on the cards of messages. `id` is the message's id. */
export const cards = {
  mailFileUrl: (id: string, n: number, download = false) =>
    fileAddress('/api/messages/:id/file', { id, n, download }),
  // `changes` holds only the fields of the proposal that the person has altered; without it the
  // proposal is accepted as it stands.
  accept: (id: string, changes?: Partial<AgentProposal>) =>
    decide(id)('/api/messages/:id/accept', { id }, { changes }),
  acceptTeam: (id: string, team: { proposals?: AgentProposal[]; departments?: DepartmentProposal[] }) =>
    decide(id)('/api/messages/:id/accept-team', { id }, team),
  dismiss: (id: string) => decide(id)('/api/messages/:id/dismiss', { id }),
  trust: (id: string, decision: 'accept' | 'dismiss') =>
    decide(id)('/api/messages/:id/trust', { id }, { decision }),
  // Calls `wish` directly because it also hands over the chat's id, which `decide` has no
  // parameter for. Stopping a chat takes back approvals by that id, so without it an approval
  // could not be matched to its chat.
  approve: (
    { id, chatId }: Pick<Message, 'id' | 'chatId'>,
    input?: Record<string, unknown>,
    scope?: GrantScope,
  ) => wish(cardKey(id), 'Freigabe', chatId)('/api/messages/:id/approve', { id }, { input, scope }),
  // Shares the key with `approve`: if a person approves a card and then rejects it before the
  // approval has arrived, the rejection takes its place. The second argument only changes the name
  // of the wish.
  reject: (id: string, rationale?: string) =>
    decide(id, 'Ablehnung')('/api/messages/:id/reject', { id }, { rationale }),
  answer: (id: string, answer: string) =>
    decide(id, 'Antwort')('/api/messages/:id/answer', { id }, { answer }),
  explainApproval: (id: string) => post('/api/messages/:id/explain', { id }),
  decideSetting: (id: string, decision: SettingDecision) =>
    decide(id)('/api/messages/:id/setting', { id }, decision),
  markSeen: (id: string) => post('/api/messages/:id/seen', { id }),
  react: (id: string, emoji: string) => post('/api/messages/:id/reactions', { id }, { emoji }),
  undoLesson: (id: string) => post('/api/messages/:id/lesson/undo', { id }),
  // Carries either the chosen agents or the dismissal in one body, so both outcomes use the same
  // key and route.
  applyVoices: (id: string, choice: { agentIds?: string[]; dismiss?: boolean }) =>
    decide(id)('/api/messages/:id/voices', { id }, choice),
  decideProjectProposal: (id: string, decision: ProjectDecision) =>
    decide(id)('/api/messages/:id/project', { id }, decision),
  decideRoundProposal: (id: string, decision: RoundDecision) =>
    decide(id)('/api/messages/:id/round', { id }, decision),
  decideRoutine: (id: string, decision: RoutineDecision) =>
    decide(id)('/api/messages/:id/routine', { id }, decision),
  decideSkills: (id: string, decision: SkillDecision) =>
    decide(id)('/api/messages/:id/skills', { id }, decision),
  decidePlan: (id: string, decision: PlanDecision) => decide(id)('/api/messages/:id/plan', { id }, decision),
  decideMission: (id: string, decision: MissionDecision) =>
    decide(id)('/api/messages/:id/mission', { id }, decision),
  decideAppRequest: (id: string, decision: AppRequestDecision) =>
    decide(id)('/api/messages/:id/app-request', { id }, decision),
  dismissSignIn: (id: string) => decide(id)('/api/messages/:id/sign-in/dismiss', { id }),
  // Takes no message id, because it asks across all chats.
  needsYou: () => get('/api/needs-you'),
};
