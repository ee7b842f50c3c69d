import type { Agent, AgentProposal, AgentVisibility } from '@norv/shared/records/agent';
import type { VoiceConfig } from './agent-schema.ts';

/** What a new agent begins with. */
export interface NewAgentFolder
  extends Pick<AgentProposal, 'name' | 'role' | 'description' | 'level' | 'harness'> {
  model: string;
  voice?: VoiceConfig;
  /** One that doesn't exist is dropped. */
  departmentId?: string | null;
  /** Only the CEO has a fixed one, and only the CEO starts with a heartbeat. */
  id?: string;
  heartbeat?: string;
  /** Private needs the person who creates it. */
  visibility?: AgentVisibility;
  incognito?: boolean;
}

/** What can be changed in an agent's profile. */
export type AgentField = keyof Pick<
  Agent,
  | 'name'
  | 'role'
  | 'description'
  | 'level'
  | 'model'
  | 'chatModel'
  | 'effort'
  | 'heartbeat'
  | 'artifactReview'
  | 'computerUse'
  | 'computerUseApps'
  | 'computerUseDirs'
  | 'computerUseAutonomy'
  | 'mascot'
  | 'harness'
  | 'computer'
  | 'location'
  | 'connectors'
  | 'color'
  | 'departmentId'
>;

/** The values come as they were sent. */
export type AgentChange = { [Field in AgentField]?: unknown };

export interface ChangeOptions {
  /** Somebody else than the owner does it. */
  byMember?: boolean;
}
