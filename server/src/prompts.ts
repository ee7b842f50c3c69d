/** What every agent is told: the system prompts, and the blocks that come with its input. */

export {
  EMPTY_CONTEXT,
  knowledgeText,
  type PromptContext,
  systemHash,
  toolHash,
  withUpdate,
} from './prompts/context.ts';
export type { ChatToolsInfo } from './prompts/work-rules.ts';
