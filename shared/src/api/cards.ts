import type { Agent, AgentProposal, DepartmentProposal } from '../records/agent.ts';
import type { GrantScope } from '../records/approval.ts';
import type { AccessScope } from '../records/apps.ts';
import type { Message } from '../records/message.ts';
import type { Department } from '../records/project.ts';
import type { AgentWithChat } from './agents.ts';

/** The cards with agents' questions and proposals, and people's decisions on them. */
export interface CardRoutes {
  /** The open cards that are addressed to the person. */
  'GET /api/needs-you': { answer: Message[] };
  /** Adds the person's reaction, or removes it if it is already there. */
  'POST /api/messages/:id/reactions': { body: { emoji: string }; answer: Message };

  // Decisions that agents wait for. The answer is the message with its changed card.

  /** `input` is the call as the person has changed it, and `scope` tells how long the permission applies. */
  'POST /api/messages/:id/approve': {
    body: { input?: Record<string, unknown>; rationale?: string; scope?: GrantScope };
    answer: Message;
  };
  'POST /api/messages/:id/reject': { body: { rationale?: string }; answer: Message };
  /** Asks a small model why the agent needs the approval, and stores the explanation on the card. */
  'POST /api/messages/:id/explain': { answer: { message: Message } };
  'POST /api/messages/:id/answer': { body: { answer: string }; answer: Message };
  /** Marks the result of a task or a work round as seen. */
  'POST /api/messages/:id/seen': { answer: Message };
  'POST /api/messages/:id/app-request': { body: AppRequestDecision; answer: Message };
  'POST /api/messages/:id/sign-in/dismiss': { answer: Message };

  // Proposals, which people can change before they accept them.

  'POST /api/messages/:id/skills': { body: SkillDecision; answer: Message };
  'POST /api/messages/:id/plan': { body: PlanDecision; answer: Message };
  'POST /api/messages/:id/mission': { body: MissionDecision; answer: Message };
  'POST /api/messages/:id/round': { body: RoundDecision; answer: Message };
  'POST /api/messages/:id/project': { body: ProjectDecision; answer: Message };
  'POST /api/messages/:id/routine': { body: RoutineDecision; answer: Message };
  'POST /api/messages/:id/setting': { body: SettingDecision; answer: Message };
  'POST /api/messages/:id/trust': { body: { decision: 'accept' | 'dismiss' }; answer: Message };
  /** Gives the listed agents the proposed voices; without a list, all agents on the card. */
  'POST /api/messages/:id/voices': { body: { agentIds?: string[]; dismiss?: boolean }; answer: Message };
  'POST /api/messages/:id/lesson/undo': { answer: Message };

  /** Creates the proposed agent. */
  'POST /api/messages/:id/accept': { body: { changes?: Partial<AgentProposal> }; answer: AgentWithChat };
  /** Creates the proposed agents and departments. A list in the body replaces that of the card. */
  'POST /api/messages/:id/accept-team': {
    body: { proposals?: AgentProposal[]; departments?: DepartmentProposal[] };
    answer: AcceptedTeam;
  };
  /** Closes a proposal of agents without creating them. */
  'POST /api/messages/:id/dismiss': { answer: Message };
}

export interface AppRequestDecision {
  decision: 'grant' | 'reject';
  /** The connection to enable. Without one, this is the connection that the card names. */
  connectionId?: string | null;
  /** The granted scope. By default the one that the agent asked for. */
  scope?: AccessScope;
  rationale?: string;
}

export interface SkillDecision {
  decision: 'apply' | 'reject';
  /** Installs new skills for the whole team. Counts only for the owner. */
  shared?: boolean;
}

/** The decision on a mission's plan. `text` is the wish for a changed plan. */
export interface PlanDecision {
  decision: 'apply' | 'change' | 'reject';
  text?: string;
}

/** The answer to a question of a running mission. `text` is the wish for a changed plan. */
export interface MissionDecision {
  decision: 'continue' | 'change' | 'retry' | 'stop';
  text?: string;
}

// The decisions on proposals. A field that is missing keeps the proposed value.

export interface RoundDecision {
  decision: 'create' | 'reject';
  title?: string;
  members?: string[];
  /** Null creates a round without a lead. */
  leadId?: string | null;
  kickoff?: string;
}

export interface ProjectDecision {
  decision: 'create' | 'reject';
  name?: string;
  goal?: string;
  parentId?: string | null;
  lead?: string | null;
  members?: string[];
  briefing?: string;
  kickoff?: string;
  departmentId?: string | null;
}

export interface RoutineDecision {
  decision: 'create' | 'reject';
  title?: string;
  schedule?: string;
  text?: string;
  alsoAtNight?: boolean;
}

export interface SettingDecision {
  decision: 'apply' | 'reject';
  /** The edited text of a fact or lesson. */
  fact?: string;
  /** The edited values of a proposed change, by field. */
  new?: Record<string, string>;
  /** Whose memory gets the fact. `section` names a section of a personal memory. */
  scope?: 'person' | 'norv' | 'agent';
  section?: string;
}

export interface AcceptedTeam {
  agents: Agent[];
  departments: Department[];
}
