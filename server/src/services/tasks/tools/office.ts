/**
 * The tools that make Word, Excel, PowerPoint and PDF files, in task runs and in chats. They check the input, hand it to
 * a writer outside this process, and store the file. Every refusal is an answer that begins with "Fehler: ".
 */

import { join } from 'node:path';
import { sizeText } from '@norv/shared/format';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { cut, unescapeNewlines } from '@norv/shared/text';
import type { ToolText } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { berlinDay } from '#base/time/berlin-time.ts';
import type { Engine } from '#engine/index.ts';
import type { ProjectContext } from '#prompts/project-context.ts';
import { isOutsideKey } from '#services/computers/keys.ts';
import { safeName } from '#services/files/attachments/names.ts';
import { OUTPUTS_DIR } from '#services/files/media/outputs-scan.ts';
import { mimeFromName } from '#services/files/media/types.ts';
import { DOCUMENT_MARKDOWN_MAX } from '#services/office/docx/limits.ts';
import type { OfficeJob } from '#services/office/job.ts';
import { PDF_HTML_MAX } from '#services/office/pdf/index.ts';
import { PRESENTATION_LIMITS } from '#services/office/pptx/limits.ts';
import { SPREADSHEET_LIMITS } from '#services/office/xlsx/limits.ts';
import { asText } from '#services/text.ts';
import type { OutputProject } from '../files.ts';
import { commitTaskFiles } from '../project-commit.ts';
import { addStep } from '../status.ts';
import type { OfficeRun } from '../types.ts';
import { DOCUMENT_TEXT, PDF_TEXT, PRESENTATION_TEXT, SPREADSHEET_TEXT } from './office-texts.ts';

/** How much of a given file name is read, in characters. The stored name is far shorter. */
const NAME_READ_MAX = 1000;

/** One call of an office tool. Do not copy `run`, because its fields may be getters. */
interface OfficeCall {
  engine: Pick<Engine, 'tasks' | 'projects' | 'office' | 'config' | 'store' | 'emit' | 'emitProject' | 'now'>;
  run: OfficeRun;
  author: string;
  project: ProjectContext | null;
  kind: FileKind;
  args: Record<string, unknown>;
  signal: AbortSignal;
}

interface FileKind {
  tool: ToolText;
  /** The file's name in the timeline. */
  label: string;
  extension: string;
  /** Matches the extensions that are removed from the name that the agent gave. */
  family: RegExp;
  create(call: OfficeCall): Promise<string>;
}

const KINDS: readonly FileKind[] = [
  {
    tool: DOCUMENT_TEXT,
    label: 'Word-Datei',
    extension: '.docx',
    family: /\.(docx?|md)$/i,
    create: createDocument,
  },
  {
    tool: SPREADSHEET_TEXT,
    label: 'Excel-Datei',
    extension: '.xlsx',
    family: /\.(xlsx?|csv)$/i,
    create: createSpreadsheet,
  },
  {
    tool: PRESENTATION_TEXT,
    label: 'PowerPoint-Datei',
    extension: '.pptx',
    family: /\.(pptx?|key)$/i,
    create: createPresentation,
  },
  { tool: PDF_TEXT, label: 'PDF', extension: '.pdf', family: /\.(pdf|html?)$/i, create: createPdf },
];

/** Thrown to end a call with an answer for the agent. */
class Refusal extends Error {}

export function officeTools(
  engine: OfficeCall['engine'],
  run: OfficeRun,
  author: string,
  project: ProjectContext | null,
): McpToolDef[] {
  return KINDS.map((kind) => ({
    ...kind.tool,
    handler: async (args, { signal }) => {
      try {
        return await kind.create({ engine, run, author, project, kind, args, signal });
      } catch (error) {
        if (error instanceof Refusal) return `Fehler: ${error.message}`;
        throw error;
      }
    },
  }));
}

async function createDocument(call: OfficeCall): Promise<string> {
  const markdown = unescapeNewlines(asText(call.args.markdown));
  if (!markdown.trim()) throw new Refusal('markdown ist leer.');
  if (Buffer.byteLength(markdown) > DOCUMENT_MARKDOWN_MAX) {
    throw new Refusal(
      `Das Markdown ist zu groß (max. ${sizeText(DOCUMENT_MARKDOWN_MAX)}) — teil das Dokument auf.`,
    );
  }
  return runJob(call, fileName(call), { kind: 'docx', markdown, ...properties(call) });
}

async function createSpreadsheet(call: OfficeCall): Promise<string> {
  const file = fileName(call);
  const sheets = jsonInput(call.args.sheets, {
    missing: 'sheets fehlt — mindestens ein Blatt mit rows angeben.',
    subject: 'Die Tabelle',
    maxBytes: SPREADSHEET_LIMITS.input,
  });
  const today = berlinDay(call.engine.now());
  return runJob(call, file, { kind: 'xlsx', sheets, maxBytes: ATTACHMENT_MAX, today, ...properties(call) });
}

async function createPresentation(call: OfficeCall): Promise<string> {
  const file = fileName(call);
  const slides = jsonInput(call.args.slides, {
    missing: 'slides fehlt — mindestens eine Folie mit title angeben.',
    subject: 'Die Präsentation',
    maxBytes: PRESENTATION_LIMITS.input,
  });
  return runJob(call, file, { kind: 'pptx', slides, maxBytes: ATTACHMENT_MAX, ...properties(call) });
}

async function createPdf(call: OfficeCall): Promise<string> {
  const { engine, run, args, signal } = call;
  const html = unescapeNewlines(asText(args.html));
  if (!html.trim()) throw new Refusal('html ist leer.');
  if (Buffer.byteLength(html) > PDF_HTML_MAX) {
    throw new Refusal(
      `Das HTML ist zu groß (max. ${sizeText(PDF_HTML_MAX)}) — Bilder als Datei einbinden statt als data:-URL.`,
    );
  }
  const name = baseName(call);
  const { execution } = run;
  if (!execution) throw new Refusal('PDFs gehen nur, wenn du in deinem Computer arbeitest.');
  const file = fileName(call, name);

  const rendered = await engine.office.renderPdf(execution, html, run.workDir, pdfRoots(call), signal);
  if (!rendered.ok) throw new Refusal(`PDF nicht erstellt — ${rendered.error}`);
  const answer = await deliver(call, file, rendered.pdf);
  if (rendered.warnings.length === 0) return answer;
  const warnings = rendered.warnings.map((warning) => `- ${warning}`);
  return [answer, 'Hinweise beim Rendern (z. B. Bild nicht geladen):', ...warnings].join('\n');
}

/** The folders from which the renderer may load files. */
function pdfRoots({ engine, run, project }: OfficeCall): string[] {
  const readable = isOutsideKey(run.computerKey)
    ? run.readOnly
    : [engine.config.keyReadRoot(run.computerKey), ...(project ? [project.folder] : [])];
  return [...new Set([run.workDir, run.runDir, ...readable])];
}

function baseName({ args, kind }: OfficeCall): string {
  const name = cut(asText(args.name), NAME_READ_MAX).normalize('NFC').trim().replace(kind.family, '').trim();
  if (!name) throw new Refusal('name fehlt.');
  return name;
}

function fileName(call: OfficeCall, name = baseName(call)): string {
  const { extension } = call.kind;
  // An agent may give a path. In "Rechnung 17/2027", the number would be taken for a folder and left out.
  const path = /^(?:.*?\/)?(?:outputs|results)\/|^\/.*\/|^(?:\.*\/)+/;
  const wanted = name.replace(path, '').replaceAll('/', '-') + extension;
  const file = safeName(wanted, mimeFromName(wanted));
  // Names with "~$" belong to lock files of office programs, which are never shown on a card.
  if (!file.toLowerCase().endsWith(extension) || file.startsWith('~$')) {
    throw new Refusal('name ist kein gültiger Dateiname.');
  }
  return file;
}

function properties(call: OfficeCall): { title: string; author: string } {
  return { title: asText(call.args.title).trim() || baseName(call), author: call.author };
}

function jsonInput(
  value: unknown,
  { missing, subject, maxBytes }: { missing: string; subject: string; maxBytes: number },
): string {
  if (value === undefined || value === null) throw new Refusal(missing);
  const json = typeof value === 'string' ? value : JSON.stringify(value);
  const bytes = Buffer.byteLength(json);
  if (bytes <= maxBytes) return json;
  throw new Refusal(
    `${subject} ist zu groß (${sizeText(bytes)}, max. ${sizeText(maxBytes)}) — teil sie auf mehrere Dateien auf.`,
  );
}

async function runJob(call: OfficeCall, file: string, job: OfficeJob): Promise<string> {
  const { engine, run, signal } = call;
  const made = await engine.office.runOffice(job, { signal, owner: run.runId, agent: run.agentId });
  if (!made.ok) throw new Refusal(made.error);
  const answer = await deliver(call, file, made.data);
  return made.hint ? `${answer}\n${made.hint}` : answer;
}

/** Stores the file and returns the tool's answer. A chat shows the file at once, and a task after its run. */
async function deliver(call: OfficeCall, file: string, data: Uint8Array): Promise<string> {
  const { engine, run, project, kind } = call;
  const { chat, runId, taskId } = run;
  const addition = await (chat ? chat.save(file, data, kind.tool.name) : writeOutput(call, file, data));
  if (addition === null) throw new Refusal(`${file} konnte nicht in outputs/ gespeichert werden.`);
  if (chat) return chat.done(file, addition);
  if (taskId) {
    addStep(engine, { runId, taskId }, kind.tool.name, 'internal', `${kind.label} erstellt: ${file}`, 'auto');
  }
  const answer = `Gespeichert als outputs/${file}${addition}. Der Nutzer sieht sie nach dem Lauf als Karte mit Vorschau — nicht zusätzlich mit show zeigen.`;
  // The agent works in the person's folder and would take "outputs/" for a folder in it.
  const isElsewhere = project?.project.location === 'external' && !isOutsideKey(run.computerKey);
  return isElsewhere ? `${answer} ${notInOwnFolder(join(run.runDir, OUTPUTS_DIR))}` : answer;
}

function notInOwnFolder(outputs: string): string {
  return `Sie liegt in ${outputs}, nicht im Ordner des Nutzers, und ersetzt dort nichts. Soll sie dorthin, kopier sie in der Shell. Hast du keine, sag ihm, dass er sie aus dem Chat selbst dort speichern muss.`;
}

/** Writes the file to the output folder, and a copy to the project. Returns the same as `Tasks.writeOutput`. */
function writeOutput(
  { engine, run, author, project, kind }: OfficeCall,
  file: string,
  data: Uint8Array,
): Promise<string | null> {
  const { agentId, taskId, runDir } = run;
  // An external task may only read its project, and a person's own folder gets only files that the person asked for.
  const keepsCopy =
    taskId && project && project.project.location !== 'external' && !isOutsideKey(run.computerKey);
  let copy: OutputProject | null = null;
  if (keepsCopy) {
    const { id } = project.project;
    const by = { id: agentId, name: author };
    const commit = (files: readonly string[]) =>
      commitTaskFiles(engine, by, { taskId, projectId: id }, '', files);
    copy = { id, folder: project.folder, requestedBy: engine.store.taskRequester(taskId), commit };
  }
  const outputs = join(runDir, OUTPUTS_DIR);
  return engine.tasks.writeOutput(agentId, outputs, file, data, kind.tool.name, copy);
}
