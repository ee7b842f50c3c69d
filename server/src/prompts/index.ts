/** The texts for agents: system prompts, and the blocks that are added to their input. */

export {
  appsRule,
  colleaguesText,
  type DelegatedTask,
  type OutsideProject,
  projectText,
  TASK_STATUS_TEXT,
  tasksSnapshot,
  type WaitingInfo,
} from './blocks.ts';
export { ceoSystemAddon } from './ceo.ts';
export { agentSystem } from './chat.ts';
export {
  EMPTY_CONTEXT,
  knowledgeText,
  type PromptContext,
  systemHash,
  toolHash,
  withUpdate,
} from './context.ts';
export { AGENT_DESIGN_RULES, DEPARTMENT_RULES } from './design-rules.ts';
export { conciergeSystem, ownerLine } from './reception.ts';
export { AGENT_PROPOSAL_SCHEMA, CONCIERGE_SCHEMA } from './reception-schema.ts';
export { type ReadFolder, type TaskRunInfo, workSystem } from './task.ts';
export type { ChatToolsInfo } from './work-rules.ts';
