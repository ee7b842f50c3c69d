import { randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, lstatSync, mkdirSync, renameSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { errorText } from '@norv/shared/errors';
import { HARNESSES, modelForHarness } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import { grantContainerAccess } from '#base/container-access.ts';
import { DOCKER_NAME } from '#base/machine-name.ts';
import { openFileInside, purge, removeInside } from '#base/safe-fs/index.ts';
import type { Engine } from '#engine/index.ts';
import {
  type Execution,
  isAborted,
  limitOf,
  type RunAttachment,
  type RunEnd,
  type RunHandle,
  type RuntimeAdapter,
} from '#runtime/adapter.ts';
import { trashDir } from '#services/config/layout.ts';
import type { HarnessOrder } from './index.ts';

/** A small model job that belongs to no agent: one prompt, no tools, no session. */
export interface HelperRunInput {
  /** The chat that the run and its costs belong to; null: nothing is recorded. */
  chatId: string | null;
  /** Whose content the prompt carries, where that isn't the chat's person. */
  forUser?: string;
  /** The content is the owner's alone, or (false) also other people's. Goes before the chat and the person. */
  forOwner?: boolean;
  kind: 'short' | 'norv';
  /** As a function it learns first what the harness can look at itself. */
  prompt: string | ((capabilities: HelperCapabilities) => HelperPrompt);
  system: string;
  /** "small" is the model of background jobs, "default" that of new agents. */
  tier: 'small' | 'default';
  jsonSchema?: Record<string, unknown>;
  /** The most that the run may cost. */
  maxBudgetUsd?: number;
  /** Told of each run as soon as it has started. A run that falls back to another harness starts again. */
  onRun?(run: { runId: string | null; runtime: RuntimeAdapter; cancel(): void }): void;
  /** "caller": whoever called books and ends the last run. */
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

/** What came of it. A run that failed is no exception but an end of type `error`. */
export interface HelperRunResult {
  end: RunEnd | null;
  runId: string | null;
  /** On which the last try ran. */
  harness: Harness | null;
  /** Why no harness could run, or none was left after the last try. */
  skipped: string | null;
}

/** What a job with a schema answered, whatever fields it has; null when it failed or can't be read. */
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

/** Runs of Codex and Grok get a folder each in here, the only one that their container sees. */
const HELPER_RUNS = 'helper-runs';
const ATTACHMENTS = '.norv-attachments';
const MAX_TRIES = 3;

/** Runs the job on the first free harness, and again on the next when one has no quota left for it. */
export async function helperRun(engine: Engine, input: HelperRunInput): Promise<HelperRunResult> {
  // Codex and Grok count as unavailable until the computers are ready.
  if (engine.computer) await engine.computer.ready;
  const order = engine.harnessOrder;
  // Content of others must not get into a container that holds the owner's logins.
  const forOwner = input.forOwner ?? engine.forOwner(input.chatId, input.forUser);
  let last: HelperRunResult = { end: null, runId: null, harness: null, skipped: null };
  for (let tries = 0; ; tries++) {
    const harness = order.first(forOwner);
    if (harness === null) return { ...last, skipped: whyNone(order, forOwner) };
    if (tries === MAX_TRIES) return last;

    const { end, runId, active } = await runOn(engine, harness, input);
    last = { end, runId, harness, skipped: null };
    const limit = end && limitOf(end);
    if (limit) order.markExhausted(harness, limit);
    const unserved = limit !== null && !active;
    const replaced = unserved && tries + 1 < MAX_TRIES && order.first(forOwner) !== null;
    if (runId && (replaced || input.settle !== 'caller')) settle(engine, runId, end);
    if (!unserved) return last;
  }
}

function whyNone(order: HarnessOrder, forOwner: boolean): string {
  const [preferred = 'claude'] = order.settings().order;
  return order.chainReason(preferred, forOwner) || 'Kein Harness verfügbar';
}

interface Attempt {
  end: RunEnd | null;
  runId: string | null;
  /** The model has said or done something: repeating the run would do it twice. */
  active: boolean;
}

async function runOn(engine: Engine, harness: Harness, input: HelperRunInput): Promise<Attempt> {
  const { cfg, store } = engine;
  const attempt: Attempt = { end: null, runId: null, active: false };
  let place: Place | null = null;
  let run: RunHandle | null = null;
  try {
    const runtime = engine.runtimeFor({ harness });
    place = await helperPlace(engine, harness, runtime);
    const { prompt, attachments } = await promptFor(input, runtime, place);
    // What fails before here leaves no open run behind.
    if (input.chatId !== null) {
      const { chatId, kind } = input;
      attempt.runId = store.startRun({ agentId: null, chatId, kind, runtime: runtime.name });
    }
    const model = input.tier === 'small' ? cfg.conciergeModel : cfg.defaultModel;
    run = runtime.start({
      prompt,
      system: input.system,
      model: modelForHarness('claude', harness, model),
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

/** Books and closes a run. */
function settle(engine: Engine, runId: string, end: RunEnd | null): void {
  if (end?.type === 'done') {
    engine.bookCosts(runId, null, end);
    engine.store.endRun(runId, 'done');
    return;
  }
  engine.bookFailed(runId, null, end);
  const status = end && isAborted(end) ? 'cancelled' : 'error';
  engine.store.endRun(runId, status, { error: end?.message ?? 'kein Ergebnis' });
}

// Where it runs

interface Place {
  folder: string;
  /** Missing: on this machine. */
  execution?: Execution;
  free(): void;
}

/** Claude runs on this machine, Codex and Grok in a fresh container with one empty folder. */
async function helperPlace(engine: Engine, harness: Harness, runtime: RuntimeAdapter): Promise<Place> {
  const { cfg, computer } = engine;
  if (runtime === engine.runtime) return { folder: join(cfg.dataDir, 'norv'), free: () => {} };
  if (!computer?.available) {
    const { name } = HARNESSES[harness];
    throw new Error(`${name} läuft nur im Computer-Image (${DOCKER_NAME}) — der ist gerade nicht verfügbar.`);
  }
  const root = join(cfg.dataDir, HELPER_RUNS);
  await mkdir(root, { recursive: true });
  await grantContainerAccess([root]);
  const folder = join(root, randomBytes(6).toString('hex'));
  await mkdir(folder);
  const free = () => putAway(folder, root, trashDir(cfg.dataDir));
  try {
    return {
      folder,
      execution: computer.oneTimeExecution(folder, engine.harness.loginEnv(harness, null)),
      free,
    };
  } catch (error) {
    free();
    throw error;
  }
}

/** By way of the trash: the container may have put links in place of anything in the folder. */
function putAway(folder: string, root: string, trash: string): void {
  try {
    const { status } = removeInside(folder, root, trash);
    if (status !== 'removed' && status !== 'missing') throw new Error(status);
  } catch (error) {
    console.warn(`[norvd] Ordner des Hilfslaufs wegräumen: ${errorText(error)}`);
  }
}

/**
 * Puts away the folders of runs that ended with the last daemon. One of their containers may still run, so
 * nothing in them is reached by its path.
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

// What it reads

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

/** Copies attachments to where the container sees them. One that is no readable file (any more) is left out. */
export async function stageAttachments(
  attachments: readonly RunAttachment[],
  folder: string,
): Promise<RunAttachment[]> {
  const target = join(folder, ATTACHMENTS);
  await mkdir(target, { recursive: true });
  const staged: RunAttachment[] = [];
  for (const attachment of attachments) {
    // Another agent's container may have put a link there, to a file that this one must not get.
    const anchor = attachment.anchor ?? dirname(attachment.path);
    const fd = openFileInside(attachment.path, anchor, anchor);
    if (fd === null) continue;
    const path = join(target, `${attachment.id}-${basename(attachment.path)}`);
    await pipeline(createReadStream('', { fd }), createWriteStream(path, { flags: 'wx' }));
    staged.push({ ...attachment, path, anchor: folder });
  }
  return staged;
}
