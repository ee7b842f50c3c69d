/** The texts for agents: system prompts, and the blocks that are added to their input. */

export {
  TASK_STATUS_TEXT,
  tasksSnapshot,
} from './blocks.ts';
export { ceoSystemAddon } from './ceo.ts';
export { agentSystem } from './chat.ts';
export {
  type PromptContext,
  toolHash,
  withUpdate,
} from './context.ts';
export { conciergeSystem } from './reception.ts';
export { CONCIERGE_SCHEMA } from './reception-schema.ts';
export { type TaskRunInfo, workSystem } from './task.ts';
export type { ChatToolsInfo } from './work-rules.ts';
