import type { Attachment } from '@norv/shared/records/message';
import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';

/** What agents show in a chat: pictures, sound, videos and files. */
export interface Media {
  /** The tool `show`. */
  tool(
    agentId: string,
    where: {
      chatId: string;
      taskId: string | null;
      /** The work folder of one of the agent's tasks. */
      taskFolder: (taskId: string) => string | null;
      /** Where relative paths begin, and where else files may lie. */
      folder?: string;
      roots?: string[];
    },
  ): McpToolDef[];
  /** Moves media out of an app's answer into the chat; returns the answer with a note in their place. */
  fromAppResult(
    result: McpResult,
    where: MediaLocation,
    app: string,
    fetch?: typeof globalThis.fetch,
    /** Copies go into this folder, too. */
    run?: { dir: string; absolute: boolean },
  ): Promise<McpResult>;
  /** `duplicate`: how many weren't shown again because the same version already was. */
  showFiles(where: MediaLocation, paths: string[]): { attachments: Attachment[]; duplicate: number };
}

export interface MediaLocation {
  chatId: string;
  taskId: string | null;
  agentId: string;
}

export const noMedia = (): Media => ({
  tool: () => [],
  fromAppResult: async (result) => result,
  showFiles: () => ({ attachments: [], duplicate: 0 }),
});
