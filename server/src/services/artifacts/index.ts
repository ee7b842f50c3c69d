/**
 * Artifacts: the pages and documents that agents make, in numbered versions.
 *
 * A save checks what may be stored (`save-rules.ts`), converts Markdown into a page in a child process (`markdown/`),
 * and commits: the version's file, then its rows together with the chat card, then the live state, then the events.
 *
 * Guarantees:
 * - A refused save leaves nothing behind, and a stored version always has its card in a chat.
 * - A version never changes. Its file stays when the artifact is deleted.
 * - Files in agents' folders are never read or written through a link.
 *
 * Keep in mind:
 * - `artifacts.save` checks twice, before and after the conversion of Markdown, and everything from the second check to
 *   the stored rows runs without `await`, because version numbers depend on it.
 * - The stored path is the only reference to a version's file: the creator's versions lie in its work folder, where its
 *   container can delete or replace them, and everybody else's in `artifacts/` of the data folder.
 * - Only `markdown-worker.ts` may import the Markdown parser.
 */

import type { Artifact } from '@norv/shared/records/artifact';
import type { McpToolDef } from '#base/mcp/tool.ts';
import * as manage from './manage.ts';
import { MarkdownPages } from './markdown/index.ts';
import * as result from './result.ts';
import { save } from './save.ts';
import { type ArtifactToolRun, artifactTool, type SaveAsAgent } from './tool/index.ts';
import type { ArtifactLocation, ArtifactsEngine, SaveInput, SaveOptions, SaveResult } from './types.ts';

export class Artifacts {
  readonly #engine: ArtifactsEngine;
  readonly #pages = new MarkdownPages();

  constructor(engine: ArtifactsEngine) {
    this.#engine = engine;
  }

  /** Writes a new artifact, or the next version of an existing one. Throws `HttpError` with a German reason. */
  save(
    agentId: string,
    location: ArtifactLocation,
    input: SaveInput,
    options: SaveOptions = {},
  ): Promise<SaveResult> {
    return save(this.#engine, this.#pages, { agentId, location, input, options });
  }

  /** Returns a version with its content. Anything but a positive whole number means the current version. */
  read(artifactId: string, version?: number): manage.ArtifactContent {
    return manage.readArtifact(this.#engine, artifactId, version);
  }

  /**
   * Copies all versions out of the creator's work folder, before that is archived. A version whose file cannot be read
   * keeps its path.
   */
  moveToShared(artifactId: string): void {
    manage.moveToShared(this.#engine, artifactId);
  }

  /** The tool `artifact` for a chat run or a task run. */
  tool(agentId: string, run: ArtifactToolRun): McpToolDef[] {
    const saveAsAgent: SaveAsAgent = (...call) => this.save(agentId, ...call);
    return [artifactTool(this.#engine, agentId, run, saveAsAgent)];
  }

  /**
   * Returns the first Markdown or HTML file of a result. Null if there is none, or if the agent has made an artifact in
   * the task itself.
   */
  resultSource(taskId: string, resultFiles: readonly result.ResultFile[]): result.ResultFile | null {
    return result.resultSource(this.#engine, taskId, resultFiles);
  }

  /**
   * Turns that file into an artifact. Calls `notice` with a sentence for the task's timeline if there is a problem.
   */
  fromResult(
    agentId: string,
    location: ArtifactLocation & { taskId: string },
    folder: string,
    title: string,
    resultFiles: readonly result.ResultFile[],
    notice: (text: string) => void = () => {},
  ): Promise<Artifact | null> {
    const task = { agentId, location, folder, title, files: resultFiles };
    const saveResult = (input: SaveInput) => this.save(agentId, location, input, { fromResult: true });
    return result.fromResult(this.#engine, task, saveResult, notice);
  }

  /** Kills the running conversions synchronously; they end as `aborted`. */
  stopMarkdown(): void {
    this.#pages.stopMarkdown();
  }
}
