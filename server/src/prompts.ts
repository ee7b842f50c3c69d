/** What every agent is told: the system prompts, and the blocks that come with its input. */

export {
  appsRule,
  colleaguesText,
  type DelegatedTask,
  type OutsideProject,
  projectText,
  TASK_STATUS_TEXT,
  tasksSnapshot,
  type WaitingInfo,
} from './prompts/blocks.ts';
export { agentSystem } from './prompts/chat.ts';
export {
  EMPTY_CONTEXT,
  knowledgeText,
  type PromptContext,
  systemHash,
  toolHash,
  withUpdate,
} from './prompts/context.ts';
export { AGENT_DESIGN_RULES, DEPARTMENT_RULES } from './prompts/design-rules.ts';
export { conciergeSystem, ownerLine } from './prompts/reception.ts';
export { AGENT_PROPOSAL_SCHEMA, CONCIERGE_SCHEMA } from './prompts/reception-schema.ts';
export { type ReadFolder, type TaskRunInfo, workSystem } from './prompts/task.ts';
export type { ChatToolsInfo } from './prompts/work-rules.ts';
