import type { Artifact } from '@norv/shared/records/artifact';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { notFound } from './missing.ts';

/** Pages and documents that agents make and revise. */
export interface Artifacts {
  /** The tool `artifact` of a chat run or a task run. */
  tool(
    agentId: string,
    where: {
      chatId: string;
      taskId: string | null;
      /** In a chat: the work folder of one of the agent's tasks. */
      taskFolder?: (taskId: string) => string | null;
      /** In a task: its work folder. */
      folder?: string;
      /** Called with each saved artifact. */
      onSuccess?: (artifact: Artifact) => void;
      /** The turn: one visual check for each. */
      runKey: () => string | null;
      external: boolean;
    },
  ): McpToolDef[];
  /** The first Markdown or HTML file of a task's result that has no artifact yet, or null. */
  resultSource(taskId: string, files: readonly ResultFile[]): ResultFile | null;
  /** Turns that file into an artifact. `notice` receives problems for the task's timeline. */
  fromResult(
    agentId: string,
    where: { chatId: string; taskId: string },
    folder: string,
    title: string,
    files: readonly ResultFile[],
    notice: (text: string) => void,
  ): Promise<Artifact | null>;
  /** A version with its content; the current one when none is given. */
  read(
    artifactId: string,
    version?: number,
  ): { artifact: Artifact; version: number; path: string; content: string };
  /** Takes the files out of a folder that goes away. */
  moveToShared(artifactId: string): void;
  rename(artifactId: string, title: string): Artifact;
  remove(artifactId: string): { ok: true };
}

/** A file on a result card. `path` is relative to the task's work folder. */
interface ResultFile {
  name: string;
  path: string;
}

/** The tool `artifact_kit`, with which agents look up how to build a page. */
export function kitTool(): McpToolDef[] {
  return [];
}

/** The rules for good pages in both system prompts. */
export const ARTIFACT_DESIGN_GUIDE = '';

/** The largest page that is served with the kit. */
export const KIT_MAX_SOURCE_BYTES = 4_000_000;

/** Puts style and script of the kit into a page that uses it. */
export function renderWithKit(page: string, _options?: { norvCss?: boolean }): string {
  return page;
}

export const noArtifacts = (): Artifacts => ({
  tool: () => [],
  resultSource: () => null,
  fromResult: async () => null,
  read: () => notFound(NO_ARTIFACT),
  moveToShared: () => {},
  rename: () => notFound(NO_ARTIFACT),
  remove: () => notFound(NO_ARTIFACT),
});

const NO_ARTIFACT = 'Artefakt nicht gefunden';
