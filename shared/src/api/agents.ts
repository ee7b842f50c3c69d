import type { Agent } from '../records/agent.ts';
import type { Chat } from '../records/chat.ts';
import type { VoiceWish } from '../team/voice.ts';
import type { Done } from './answers.ts';
import type { Losses } from './chats.ts';

/** Agents. Their files, memory, tools and routines have routes in other domains. */
export interface AgentRoutes {
  'POST /api/agents': { body: NewAgent; answer: AgentWithChat };
  /** Creates the first agent from a person's description of it. */
  'POST /api/onboarding': { body: { text: string }; answer: AgentWithChat };
  'GET /api/agents/:id': { answer: Agent };
  'PATCH /api/agents/:id': { body: AgentChanges; answer: Agent };
  /** Takes away the agent's access to the person's own computer. Also works in browsers that may only read meanwhile. */
  'DELETE /api/agents/:id/computer-use': { answer: Agent };
  /** Archives the agent. Its chats, tasks and costs are kept. */
  'DELETE /api/agents/:id': { answer: ArchivedAgent };
  /** Lists the work that would end if the agent were archived. Only for the owner. */
  'GET /api/agents/:id/losses': { answer: Losses };
}

export interface NewAgent
  extends Pick<Agent, 'name' | 'role'>,
    Partial<Pick<Agent, 'description' | 'level' | 'harness' | 'visibility' | 'incognito'>> {
  /** If it is missing, the wish is derived from name and role. */
  voiceWish?: VoiceWish;
}

/** An agent and the requesting person's chat with it. */
export interface AgentWithChat {
  agent: Agent;
  chat: Chat;
}

/** The fields that people can change. The four for the person's own computer apply only to the requesting person. */
export type AgentChanges = Partial<
  Pick<
    Agent,
    | 'name'
    | 'role'
    | 'description'
    | 'level'
    | 'model'
    | 'chatModel'
    | 'effort'
    | 'harness'
    | 'computer'
    | 'location'
    | 'connectors'
    | 'color'
    | 'mascot'
    | 'heartbeat'
    | 'artifactReview'
    | 'departmentId'
    | 'visibility'
    | 'incognito'
    | 'computerUse'
    | 'computerUseApps'
    | 'computerUseDirs'
    | 'computerUseAutonomy'
  >
>;

interface ArchivedAgent extends Done {
  /** The folder to which the agent's files were moved. */
  archive: string;
}
