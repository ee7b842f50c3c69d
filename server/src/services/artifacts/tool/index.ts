/**
 * The tool `artifact`, with which agents create, revise and read pages.
 *
 * A call reads content and schema, saves them, and then reports what the source does not show: violations of the
 * design rules, and once per run the visual review with a picture. A refusal is an ordinary German answer and never a
 * protocol error. Once the save has succeeded, no later failure may turn the answer into a refusal.
 */

import { errorText } from '@norv/shared/errors';
import { isUnconfirmed } from '@norv/shared/live/rules';
import type { Artifact } from '@norv/shared/records/artifact';
import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import { attempt } from '#db/attempt.ts';
import { StorageError } from '#db/outage.ts';
import { outsideAccess } from '#services/live/pass-on.ts';
import { unknownDatasets } from '#services/live/share/page-datasets.ts';
import {
  type ArtifactLocation,
  type ArtifactsEngine,
  EXTERNAL_ARTIFACT_REFUSED,
  type SaveInput,
  type SaveOptions,
  type SaveResult,
} from '../types.ts';
import { CLOSING, type LiveFacts, liveHint, savedText, sourceFindings, unchangedText } from './answers.ts';
import { artifactToolText } from './definition.ts';
import {
  type GivenContent,
  givenContent,
  givenSchema,
  readInput,
  ToolAnswer,
  type ToolInput,
} from './input.ts';
import { readMode } from './read.ts';
import { type ReviewRecord, visualReview } from './visual-review.ts';

/** The run that gets the tool. */
export interface ArtifactToolRun extends ArtifactLocation {
  /** In a chat: finds a file of one of the agent's tasks by its name on the result card. */
  taskFile?: (taskId: string, name: string) => { folder: string; path: string } | null;
  /** In a task: its work folder. */
  folder?: string;
  /** In a task: its run folder, where files are looked for after the work folder. */
  runDir?: string;
  /** Called with each saved artifact. */
  onSuccess?: (artifact: Artifact) => void;
  /**
   * Returns an id of the current turn, because each turn gets one visual review. A warm process keeps the same tool
   * for several turns.
   */
  runKey: () => string | null;
  external: boolean;
}

export type SaveAsAgent = (
  location: ArtifactLocation,
  input: SaveInput,
  options: SaveOptions,
) => Promise<SaveResult>;

/** The largest number of app sources that are tried per save. Each may take up to 20 seconds. */
const PROBES_PER_SAVE = 3;

export function artifactTool(
  engine: ArtifactsEngine,
  agentId: string,
  run: ArtifactToolRun,
  save: SaveAsAgent,
): McpToolDef {
  const reviewed: ReviewRecord = new Map();
  const fileSource = run.folder !== undefined ? 'work-folder' : run.taskFile ? 'tasks' : null;
  return {
    ...artifactToolText(fileSource),
    handler: async (args, { signal }) => {
      try {
        const input = readInput(args);
        if (input.read) return readMode(engine, agentId, run.chatId, input);
        if (run.external && wantsLiveChange(engine, input)) return EXTERNAL_ARTIFACT_REFUSED;
        const given = givenContent(engine, agentId, run, input);
        const schema = givenSchema(engine, agentId, run.chatId, input);
        const location = { chatId: run.chatId, taskId: given.fileTaskId ?? run.taskId };
        const saved = await save(location, { ...saveInput(engine, run, input, given), schema }, { signal });
        if (saved.unchanged && !schema) return unchangedText(saved, input.live);
        attempt('Schritt zum Artefakt', () => run.onSuccess?.(saved.artifact));
        return await describeSave(engine, agentId, run, saved, given.content, reviewed);
      } catch (error) {
        return refusal(error);
      }
    },
  };
}

/** Whether the call would change the schema or the live state. External runs may not do that. */
function wantsLiveChange({ store }: ArtifactsEngine, { id, live, schema }: ToolInput): boolean {
  const isLive = (id !== undefined && store.artifact(id)?.live) || false;
  return schema !== null || (live !== undefined && live !== isLive);
}

function saveInput(
  { store }: ArtifactsEngine,
  run: ArtifactToolRun,
  { title, id, change, live, baseVersion }: ToolInput,
  { content, kind, fileTaskId }: GivenContent,
): SaveInput {
  const shared = { content, kind, change, live, baseVersion, fromOutside: run.external };
  if (title !== undefined || fileTaskId === undefined) return { ...shared, title, artifactId: id };
  // Without a title, this continues the page that the task already has.
  const previous = store.artifacts({ taskId: fileTaskId }).find((artifact) => artifact.kind === kind);
  return { ...shared, title: store.task(fileTaskId)?.title, artifactId: id ?? previous?.id };
}

async function describeSave(
  engine: ArtifactsEngine,
  agentId: string,
  run: ArtifactToolRun,
  saved: SaveResult,
  source: string,
  reviewed: ReviewRecord,
): Promise<string | McpResult> {
  const { artifact } = saved;
  const live = artifact.live && artifact.schema ? await liveText(engine, agentId, run, saved, source) : '';
  // A page that was made from Markdown has our own layout, so it is not checked.
  const isOwnPage = artifact.kind === 'html' && /^\s*</.test(source);
  const findings = isOwnPage ? sourceFindings(source) : '';
  // A live page is not reviewed, because it is empty without its data.
  const review =
    isOwnPage && !artifact.live
      ? await visualReview(engine, agentId, artifact, source, reviewed, run.runKey() ?? '')
      : { text: '' };
  const text = savedText(saved) + live + findings + review.text + CLOSING;
  if (!review.image) return text;
  const data = Buffer.from(review.image).toString('base64');
  return {
    content: [
      { type: 'text', text },
      { type: 'image', data, mimeType: 'image/jpeg' },
    ],
  };
}

async function liveText(
  engine: ArtifactsEngine,
  agentId: string,
  run: ArtifactToolRun,
  saved: SaveResult,
  source: string,
): Promise<string> {
  try {
    return liveHint(saved.artifact, await liveFacts(engine, agentId, run, saved, source));
  } catch (error) {
    console.warn('[norvd] Hinweis zum Live-Artefakt gescheitert', error);
    return '';
  }
}

async function liveFacts(
  { live, store }: ArtifactsEngine,
  agentId: string,
  run: ArtifactToolRun,
  { artifact, created, keptWritable = [], lostTriggers = [], appChanges }: SaveResult,
  source: string,
): Promise<LiveFacts> {
  const datasets = live.datasets(artifact.id);
  const names = datasets.map(({ name }) => name);
  const empty = datasets
    .filter(({ name, rev }) => rev === 0 && !artifact.schema?.datasets[name]?.source)
    .map(({ name }) => name);
  const waiting = datasets.filter(({ app }) => app && isUnconfirmed(app)).map(({ name }) => name);
  let samples: string[] | null = null;
  if (run.folder !== undefined && !run.external) {
    samples = [];
    for (const name of [...appChanges.added, ...appChanges.changed].slice(0, PROBES_PER_SAVE)) {
      const sample = await live.probeAppSource(artifact.id, name, agentId);
      if (sample) samples.push(sample);
    }
  }
  const triggers = live.triggerStates(live.artifact(artifact.id));
  const unapproved = triggers.filter(({ needsApproval, paused }) => needsApproval && !paused);
  const paused = triggers.filter((trigger) => trigger.paused && trigger.origin === 'agent');
  // In a round, people also ask an agent to improve the page of another one there.
  const isKnown = (page: Artifact) =>
    page.chatId === artifact.chatId ||
    (live.isMember(page, agentId) && !live.isForeignArtifact(page, artifact.chatId));
  const others = created ? store.liveArtifacts().filter(isKnown) : [];
  return {
    unknown: unknownDatasets(source, names),
    empty,
    keptWritable,
    lostTriggers,
    waiting,
    samples,
    held: live.heldText(artifact),
    unseen: live.unseenHint(artifact),
    unshared: live.unshared(artifact.id),
    unapproved: unapproved.map(({ label }) => label),
    paused: paused.map(({ label }) => label),
    connected: others.filter((page) => page.id !== artifact.id && outsideAccess(store, page).length > 0),
  };
}

function refusal(error: unknown): string {
  const message = errorText(error);
  // These messages already explain the problem.
  return error instanceof ToolAnswer || error instanceof StorageError
    ? message
    : `Nicht gespeichert: ${message}`;
}
