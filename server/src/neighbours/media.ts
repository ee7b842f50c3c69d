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
      /** In a chat: the work folder of one of the agent's tasks. */
      taskFolder?: (taskId: string) => string | null;
      /** Where relative paths begin, and where else files may lie. */
      folder?: string;
      roots?: string[];
      /** In a task: its run folder. */
      runDir?: string;
      /** In a task from outside: the folder that takes the place of the agent's work folders. */
      workRoot?: string;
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
  /** Reads the files of a result card link-safely, without `except`; skips those that cannot be shown. */
  resultFiles(
    where: MediaLocation,
    folder: string,
    anchor: string,
    files: readonly { name: string; path: string }[],
    except: { path: string } | null,
  ): { name: string; data: Buffer }[];
  /** Attaches files to a stored message; emits nothing. */
  toMessage(where: MediaLocation, messageId: string, files: { name: string; data: Buffer }[]): void;
  /** `duplicate`: how many weren't shown again because the same version already was. */
  showFiles(where: MediaLocation, paths: string[]): { attachments: Attachment[]; duplicate: number };
  /** Attaches the changed files of a run's output folder to the message, or to a new one if the id is null. */
  outputs(
    where: MediaLocation,
    messageId: string | null,
    dir: string,
    anchor: string,
    change: OutputChange,
  ): void;
}

/** The folder in a run folder whose new and changed files are shown after the run. */
export const OUTPUTS_DIR = 'outputs';

/** The content hash of each file in an output folder, by relative path. */
export type OutputSnapshot = ReadonlyMap<string, string>;

export interface OutputChange {
  /** Relative to the output folder. */
  files: string[];
}

/** Records the files of an output folder before a run. No file is tracked while nothing can show it. */
export function snapshotOutputs(_dir: string, _anchor: string): OutputSnapshot {
  return new Map();
}

/** The tracked files that are new or changed since the snapshot, without the absolute paths in `skip`. */
export function changedOutputs(
  _dir: string,
  _anchor: string,
  _before: OutputSnapshot,
  _skip: readonly string[],
): OutputChange {
  return { files: [] };
}

export interface MediaLocation {
  chatId: string;
  taskId: string | null;
  agentId: string;
}

export const noMedia = (): Media => ({
  tool: () => [],
  fromAppResult: async (result) => result,
  resultFiles: () => [],
  toMessage: () => {},
  showFiles: () => ({ attachments: [], duplicate: 0 }),
  outputs: () => {},
});
