/** Reads the arguments of a call. The model may send anything. An argument of the wrong type is treated as missing. */

import { resolve } from 'node:path';
import { integerOf, parseJson } from '@norv/shared/json';
import type { ArtifactKind } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import { replaceBlocks } from '#base/html-scan.ts';
import { HttpError } from '#base/http-error.ts';
import { normalizeSchema } from '#services/live/schema.ts';
import { readAgentFile } from '../files.ts';
import type { ArtifactsEngine } from '../types.ts';
import type { ArtifactToolRun } from './index.ts';

export interface ToolInput {
  /** Undefined if the call gave an empty text. */
  title?: string;
  id?: string;
  file?: string;
  change?: string;
  kind?: ArtifactKind;
  content: string;
  read: boolean;
  /** The dataset whose entries are read, beginning with the entry number `from`. */
  dataset?: string;
  from: number;
  /** Whether to read who has changed the dataset, instead of its entries. */
  changes: boolean;
  live?: boolean;
  baseVersion?: number;
  /** The schema as the model sent it. Null if there is none. */
  schema: unknown;
}

/** The content of a call, from the call itself or from a file. */
export interface GivenContent {
  content: string;
  kind?: ArtifactKind;
  /** In a chat: the task to which the file belongs. */
  fileTaskId?: string;
}

/** An error whose message is the tool's answer to the agent. */
export class ToolAnswer extends Error {}

export function readInput(args: Record<string, unknown>): ToolInput {
  const { kind, content, read, from, changes, live, base_version: baseVersion, schema } = args;
  const text = (name: string) => {
    const value = args[name];
    return typeof value === 'string' && value.trim() ? value : undefined;
  };
  return {
    title: text('title'),
    id: text('id')?.trim(),
    file: text('file')?.trim(),
    change: text('change'),
    kind: kind === 'html' || kind === 'markdown' ? kind : undefined,
    content: typeof content === 'string' ? unescapeContent(content) : '',
    read: read === true,
    dataset: text('dataset')?.trim(),
    from: integerOf(from) ?? 1,
    changes: changes === true,
    live: typeof live === 'boolean' ? live : undefined,
    baseVersion: Number.isInteger(baseVersion) ? Number(baseVersion) : undefined,
    schema: schema ?? null,
  };
}

/**
 * Some models send a document as one line with escaped line breaks and quotation marks. Restores them. A page that
 * was really written in one line stays unchanged: its only escapes are in scripts, which would break.
 */
export function unescapeContent(content: string): string {
  if (content.includes('\n') || !content.includes('\\n')) return content;
  if (!replaceBlocks(content, ['script'], '').includes('\\n')) return content;
  // A real escape sequence of the document arrives with two backslashes.
  return content.replace(/\\(\\?[nt"])/g, (_escape, [first, second]: string) => {
    if (second !== undefined) return `\\${second}`;
    return first === 'n' ? '\n' : first === 't' ? '\t' : '"';
  });
}

/** Returns the content of the call, or of its file. Throws `ToolAnswer` if there is neither. */
export function givenContent(
  engine: ArtifactsEngine,
  agentId: string,
  run: ArtifactToolRun,
  input: ToolInput,
): GivenContent {
  const given =
    input.content === '' && input.file !== undefined ? fileContent(engine, agentId, run, input.file) : null;
  const content = given?.content ?? input.content;
  if (!/\S/.test(content)) {
    throw new ToolAnswer(`Kein Inhalt: gib ${takesFile(run) ? 'content oder file' : 'content'} an.`);
  }
  // A file that is not HTML gets no kind, so that it is always converted into a page.
  const isPage = given !== null && /\.html?$/i.test(input.file ?? '');
  return { content, kind: input.kind ?? (isPage ? 'html' : undefined), fileTaskId: given?.fileTaskId };
}

function takesFile({ folder, taskFile }: ArtifactToolRun): boolean {
  return folder !== undefined || taskFile !== undefined;
}

function fileContent(
  engine: ArtifactsEngine,
  agentId: string,
  { folder, runDir, taskFile }: ArtifactToolRun,
  file: string,
): GivenContent | null {
  if (folder !== undefined) {
    for (const base of new Set([folder, runDir ?? folder])) {
      const content = readAgentFile(engine, agentId, resolve(base, file), base);
      if (content !== null) return { content };
    }
    throw new ToolAnswer(`Datei „${file}“ nicht in deinem Arbeitsordner gefunden oder größer als 2 MB.`);
  }
  if (!taskFile) return null;
  const [, taskId = '', path = ''] = /^\/*([^/]*)\/?(.*)$/s.exec(file) ?? [];
  const found = taskId ? taskFile(taskId, path) : null;
  if (!found) throw new ToolAnswer(`Kein Auftrag „${taskId}“ von dir gefunden. Format: <task_id>/<path>.`);
  const content = readAgentFile(engine, agentId, found.path, found.folder);
  if (content !== null) return { content, fileTaskId: taskId };
  throw new ToolAnswer(`Datei „${path}“ nicht im Auftrag ${taskId} gefunden oder größer als 2 MB.`);
}

/**
 * Returns the schema of the call, or undefined if there is none. Throws an error with a German reason if it is
 * invalid.
 */
export function givenSchema(
  { store, live }: Pick<ArtifactsEngine, 'store' | 'live'>,
  agentId: string,
  chatId: string,
  { schema: raw }: ToolInput,
): LiveSchema | undefined {
  if (!raw) return undefined;
  const value = typeof raw === 'string' ? parseJson(raw) : raw;
  if (value === undefined) throw new HttpError(400, 'schema ist kein gültiges JSON.');
  const principal = store.principalOf(chatId);
  const schema = normalizeSchema(value, (reference) => live.resolveAgent(reference, principal));
  const problem = live.checkAppSources(agentId, chatId, schema);
  if (problem) throw new HttpError(400, problem);
  return schema;
}
