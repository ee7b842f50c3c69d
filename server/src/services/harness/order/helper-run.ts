import { randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, lstatSync, mkdirSync, renameSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { errorText } from '@norv/shared/errors';
import { HARNESSES, modelForHarness } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import { grantContainerAccess } from '#base/files/container-access.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import { openFileInside, purge, removeInside } from '#base/safe-fs/index.ts';
import { retryUntilStored } from '#db/outage.ts';
import {
  type Execution,
  limitOf,
  type RunAttachment,
  type RunEnd,
  type RunHandle,
  type RuntimeAdapter,
} from '#runtime/adapter.ts';
import { trashDir } from '#services/config/layout.ts';
import type { HarnessOrder, HarnessOrderEngine } from './index.ts';

/** A small model job that belongs to no agent: one prompt, no tools, no session. */
export interface HelperRunInput {
  /** The chat to which the run and its costs belong; with null nothing is recorded. */
  chatId: string | null;
  /** The person whose content is in the prompt, if that is not the chat's person. */
  forUser?: string;
  /** Whether the prompt has only content of the owner. By default, the chat and `forUser` determine this. */
  forOwner?: boolean;
  kind: 'short' | 'norv';
  /** The prompt, or a function that builds it for the file types that the harness can read itself. */
  prompt: string | ((capabilities: HelperCapabilities) => HelperPrompt);
  system: string;
  /** "small" is the model of background jobs, "default" that of new agents. */
  tier: 'small' | 'default';
  jsonSchema?: Record<string, unknown>;
  /** The cost limit of the run, in US dollars. */
  maxBudgetUsd?: number;
  /** Called after the start of each run. When the job falls back to another harness, that is a new run. */
  onRun?(run: { runId: string | null; runtime: RuntimeAdapter; cancel(): void }): void;
  /** With `caller`, the caller books the costs of the last run and ends it. */
  settle?: 'self' | 'caller';
}

export interface HelperCapabilities {
  image: boolean;
  pdf: boolean;
}

export interface HelperPrompt {
  prompt: string;
  attachments?: RunAttachment[];
}

/** The outcome of a job. A failed run throws nothing: its `end` has the type `error`. */
export interface HelperRunResult {
  end: RunEnd | null;
  runId: string | null;
  /** The harness of the last attempt. */
  harness: Harness | null;
  /** The reasons why no harness could run, or why none was left after the last attempt; null otherwise. */
  skipped: string | null;
}

/** The answer of a job with a schema. Null if the job failed or its answer is no JSON. The fields are not validated. */
export function answerOf(result: Pick<HelperRunResult, 'end'> | null): Record<string, unknown> | null {
  const end = result?.end;
  if (end?.type !== 'done') return null;
  try {
    const answer: unknown = end.structured ?? JSON.parse(end.text.trim() || '{}');
    return typeof answer === 'object' && answer !== null ? { ...answer } : {};
  } catch {
    return null;
  }
}

/**
 * The folder in which each run of Codex or Grok gets its own folder, the only one that is mounted into its container.
 */
const HELPER_RUNS = 'helper-runs';
const ATTACHMENTS = '.norv-attachments';
const MAX_TRIES = 3;

export async function helperRun(engine: HarnessOrderEngine, input: HelperRunInput): Promise<HelperRunResult> {
  // Codex and Grok count as unavailable until the computers are ready.
  if (engine.computer) await engine.computer.ready;
  const order = engine.harnessOrder;
  // Other people's content must not get into a container that has the owner's logins.
  const forOwner = input.forOwner ?? engine.forOwner(input.chatId, input.forUser);
  const preferred = harnessOfChat(engine, input.chatId);
  let last: HelperRunResult = { end: null, runId: null, harness: null, skipped: null };
  for (let tries = 0; ; tries++) {
    const harness = order.first(forOwner, preferred);
    if (harness === null) return { ...last, skipped: unavailableReason(order, forOwner, preferred) };
    if (tries === MAX_TRIES) return last;

    const { end, runId, active } = await runOn(engine, harness, input);
    last = { end, runId, harness, skipped: null };
    const limit = end && limitOf(end);
    if (limit) order.markExhausted(harness, limit);
    const unserved = limit !== null && !active;
    const replaced = unserved && tries + 1 < MAX_TRIES && order.first(forOwner) !== null;
    if (runId && (replaced || input.settle !== 'caller')) {
      await retryUntilStored(() => engine.closeRun(runId, null, end, () => {}));
    }
    if (!unserved) return last;
  }
}

/** The first harness of the order whose vendor reads the chat anyway, because the chat's agents run on it. */
function harnessOfChat(
  { store, harnessOrder }: HarnessOrderEngine,
  chatId: string | null,
): Harness | undefined {
  if (chatId === null) return undefined;
  const agentIds = [store.chat(chatId)?.agentId, ...store.groupMembers(chatId).map(({ agentId }) => agentId)];
  const readers = new Set(agentIds.map((id) => store.agent(id ?? '')?.harness));
  return harnessOrder.settings().order.find((harness) => readers.has(harness));
}

function unavailableReason(order: HarnessOrder, forOwner: boolean, preferred?: Harness): string {
  const [first = 'claude'] = order.settings().order;
  return order.chainReason(preferred ?? first, forOwner) || 'Kein KI-Programm verfügbar';
}

interface Attempt {
  end: RunEnd | null;
  runId: string | null;
  /** Whether the model has already written something or used a tool. Repeating such a run would do that twice. */
  active: boolean;
}

async function runOn(engine: HarnessOrderEngine, harness: Harness, input: HelperRunInput): Promise<Attempt> {
  const { daemonOptions, store } = engine;
  const attempt: Attempt = { end: null, runId: null, active: false };
  let place: Place | null = null;
  let run: RunHandle | null = null;
  try {
    const runtime = engine.runtimeFor({ harness });
    place = await helperPlace(engine, harness, runtime);
    const { prompt, attachments } = await promptFor(input, runtime, place);
    // Store the run only now, so that an earlier failure leaves no open run behind.
    if (input.chatId !== null) {
      const { chatId, kind } = input;
      attempt.runId = store.startRun({ agentId: null, chatId, kind, runtime: runtime.name });
    }
    const model = input.tier === 'small' ? daemonOptions.conciergeModel : daemonOptions.defaultModel;
    run = runtime.start({
      prompt,
      system: input.system,
      model: engine.harnessOrder.modelWithQuota(harness, modelForHarness('claude', harness, model)),
      cwd: place.folder,
      ...(place.execution && { execution: place.execution }),
      ...(input.jsonSchema && { jsonSchema: input.jsonSchema }),
      ...(input.maxBudgetUsd && { maxBudgetUsd: input.maxBudgetUsd }),
      ...(attachments.length > 0 && { attachments }),
    });
    const { events, cancel } = run;
    input.onRun?.({ runId: attempt.runId, runtime, cancel: cancel.bind(run) });
    for await (const event of events) {
      if (event.type === 'text' || event.type === 'tool') attempt.active = true;
      if (event.type === 'done' || event.type === 'error') attempt.end = event;
    }
  } catch (error) {
    run?.cancel();
    attempt.end = { type: 'error', message: errorText(error) };
  } finally {
    place?.free();
  }
  return attempt;
}

// The place of a run

interface Place {
  folder: string;
  /** The container; missing on this machine. */
  execution?: Execution;
  free(): void;
}

/** Claude runs on this machine, Codex and Grok in a fresh container with one empty folder. */
async function helperPlace(
  engine: HarnessOrderEngine,
  harness: Harness,
  runtime: RuntimeAdapter,
): Promise<Place> {
  const { daemonOptions, computer } = engine;
  if (runtime === engine.runtime) return { folder: join(daemonOptions.dataDir, 'norv'), free: () => {} };
  if (!computer?.local.available) {
    const { name } = HARNESSES[harness];
    throw new Error(`${name} läuft nur im Computer-Image (${DOCKER_NAME}) — der ist gerade nicht verfügbar.`);
  }
  await engine.harness.findAccount(harness);
  const root = join(daemonOptions.dataDir, HELPER_RUNS);
  await mkdir(root, { recursive: true });
  await grantContainerAccess([root]);
  const folder = join(root, randomBytes(6).toString('hex'));
  await mkdir(folder);
  const free = () => removeRunFolder(folder, root, trashDir(daemonOptions.dataDir));
  try {
    return {
      folder,
      execution: computer.oneTimeExecution(
        folder,
        engine.harness.loginEnv(harness, { agentId: null, isOnNode: false }),
      ),
      free,
    };
  } catch (error) {
    free();
    throw error;
  }
}

/** Removes the folder of a run through the trash, because its container may have replaced anything in it with links. */
function removeRunFolder(folder: string, root: string, trash: string): void {
  try {
    const { status } = removeInside(folder, root, trash);
    if (status !== 'removed' && status !== 'missing') throw new Error(status);
  } catch (error) {
    console.warn(`[norvd] Ordner des Hilfslaufs wegräumen: ${errorText(error)}`);
  }
}

/**
 * The containers of interrupted runs may still be running and replace files with links, so the whole folder is moved to
 * the trash first.
 */
export function removeLeftovers(dataDir: string): void {
  const folder = join(dataDir, HELPER_RUNS);
  try {
    if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return;
    const trash = trashDir(dataDir);
    mkdirSync(trash, { recursive: true });
    const name = randomBytes(8).toString('hex');
    renameSync(folder, join(trash, name));
    purge(trash, name);
  } catch (error) {
    console.warn(`[norvd] Reste der Hilfsläufe wegräumen: ${errorText(error)}`);
  }
}

// Prompt and attachments

async function promptFor(
  { prompt }: HelperRunInput,
  runtime: RuntimeAdapter,
  place: Place,
): Promise<{ prompt: string; attachments: RunAttachment[] }> {
  if (typeof prompt === 'string') return { prompt, attachments: [] };
  const can = runtime.attachments ?? { image: false, pdf: false };
  const built = prompt(can);
  const direct = (built.attachments ?? []).filter(({ kind }) => (kind === 'image' ? can.image : can.pdf));
  if (!place.execution || direct.length === 0) return { prompt: built.prompt, attachments: direct };
  try {
    return { prompt: built.prompt, attachments: await stageAttachments(direct, place.folder) };
  } catch (error) {
    throw new Error(`Anhänge nicht bereitgestellt: ${errorText(error)}`);
  }
}

/** Copies attachments into the folder of the container. Those that are no readable files are left out. */
async function stageAttachments(
  attachments: readonly RunAttachment[],
  folder: string,
): Promise<RunAttachment[]> {
  const target = join(folder, ATTACHMENTS);
  await mkdir(target, { recursive: true });
  const staged: RunAttachment[] = [];
  for (const attachment of attachments) {
    // Another agent's container may have replaced the file with a link to a file that this run must not read.
    const anchor = attachment.anchor ?? dirname(attachment.path);
    const fd = openFileInside(attachment.path, anchor, anchor);
    if (fd === null) continue;
    const path = join(target, `${attachment.id}-${basename(attachment.path)}`);
    await pipeline(createReadStream('', { fd }), createWriteStream(path, { flags: 'wx' }));
    staged.push({ ...attachment, path, anchor: folder });
  }
  return staged;
}
