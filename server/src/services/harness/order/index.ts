/**
 * Chooses the harness for each run, and runs small model jobs that have no agent (`helper-run.ts`).
 *
 * The agent's own harness is tried first. If that is disabled, not ready or out of quota, the next one in the
 * workforce's order is used. If only the agent's model is out of quota, another model of the same harness is used. A
 * fallback is never stored with the agent, so the agent returns to its own harness and model when they are available
 * again.
 */

import {
  HARNESSES,
  type HarnessOrderSettings,
  type HarnessOrderState,
  modelForHarness,
  tierOf,
} from '@norv/shared/harness';
import { type Agent, HARNESS_IDS, type Harness } from '@norv/shared/records/agent';
import { DOCKER_NAME } from '#base/machine-name.ts';
import { untilText } from '#base/time/berlin-time.ts';
import type { Unchecked } from '#base/unchecked.ts';
import type { Engine } from '#engine/index.ts';
import type { HarnessLimitSignal } from '#runtime/adapter.ts';
import { type HelperRunInput, type HelperRunResult, helperRun, removeLeftovers } from './helper-run.ts';
import { clearMarks, type ExhaustedQuota, exhaustedQuotas, markExhausted, modelQuota } from './marks.ts';
import { OWNER_ONLY_HARNESSES, readHarnessOrder, updateHarnessOrder } from './settings.ts';
import { switchNote } from './switch-note.ts';

export type HarnessOrderEngine = Pick<
  Engine,
  | 'bus'
  | 'closeRun'
  | 'daemonOptions'
  | 'claudeLoginMissing'
  | 'computer'
  | 'emit'
  | 'forOwner'
  | 'harness'
  | 'harnessOrder'
  | 'moreRuntimes'
  | 'now'
  | 'runtime'
  | 'runtimeFor'
  | 'store'
>;

/** The harness and the models that an agent uses now. */
export interface Resolved {
  /** Null if no harness can run for the agent. */
  harness: Harness | null;
  model: string;
  chatModel: string | null;
  /** Why the agent's own harness cannot run; null unless another one replaces it. */
  reason: string | null;
}

/** The fields that decide which harness an agent uses. A run that needs this machine passes the location `server`. */
type Preferences = Pick<Agent, 'id' | 'harness' | 'model' | 'chatModel' | 'location'>;

const MAX_WAITING = 200;
const MAX_TIMER_MS = 2 ** 31 - 1;

export class HarnessOrder {
  readonly #engine: HarnessOrderEngine;
  /** Fires when the first exhausted quota is available again. */
  #timer: NodeJS.Timeout | undefined;
  readonly #waiting = new Map<string, () => unknown>();

  constructor(engine: HarnessOrderEngine) {
    this.#engine = engine;
    // Waiting jobs may be able to run after a sign-in, which also emits this event.
    engine.bus.on('event', ({ type }) => {
      if (type === 'harness.updated') this.#startWaitingJobs();
    });
    this.#scheduleExpiry();
  }

  settings(): HarnessOrderSettings {
    return readHarnessOrder(this.#engine.store);
  }

  update(body: Unchecked<HarnessOrderSettings>): HarnessOrderState {
    updateHarnessOrder(this.#engine.store, body);
    this.#changed();
    return this.state(true);
  }

  // Exhausted quotas

  /** The time until which other harnesses are used, in milliseconds since 1970; null if the quota is not exhausted. */
  exhaustedUntil(harness: Harness, now = this.#now()): number | null {
    return exhaustedQuotas(this.#engine.store, now).get(harness)?.until ?? null;
  }

  markExhausted(harness: Harness, signal: HarnessLimitSignal, now = this.#now()): void {
    const until = markExhausted(this.#engine.store, harness, signal, now);
    if (until === null) return;
    const { name } = HARNESSES[harness];
    console.warn(
      `[norvd] ${name}: Kontingent erschöpft (${signal.kind}) — Norvd weicht bis ${untilText(until, now)} aus`,
    );
    this.#changed();
  }

  /**
   * Removes the marks of exhausted quotas. Call it when the owner wants to try the harness again, and for each new
   * login, which may have a quota of its own.
   */
  clear(harness: Harness): void {
    if (clearMarks(this.#engine.store, harness)) this.#changed();
  }

  // Jobs that found no harness

  /** Starts the job when a harness may be available again. Each key has one waiting job, the latest. */
  later(key: string, job: () => unknown): void {
    if (this.#waiting.size < MAX_WAITING || this.#waiting.has(key)) this.#waiting.set(key, job);
  }

  get waitingCount(): number {
    return this.#waiting.size;
  }

  // Availability

  /** A short German sentence why the harness can't run now; null when it can. */
  reason(harness: Harness, settings = this.settings(), forOwner = true): string | null {
    const { name } = HARNESSES[harness];
    if (!forOwner && OWNER_ONLY_HARNESSES.includes(harness)) {
      return `${name} arbeitet bisher nur für den Besitzer`;
    }
    if (settings.disabled.includes(harness)) return `${name} ist abgeschaltet`;
    const now = this.#now();
    const quota = exhaustedQuotas(this.#engine.store, now).get(harness);
    if (quota) return limitText(name, quota, now);
    return this.notReady(harness);
  }

  /**
   * A German sentence that says what the harness lacks, whatever its quota and settings are; null if it is ready. A
   * harness that was never checked counts as ready.
   */
  notReady(harness: Harness): string | null {
    const { runtime, moreRuntimes, computer } = this.#engine;
    const { name } = HARNESSES[harness];
    if (runtime.name === 'mock') return null;
    if (harness === 'claude') {
      return this.#engine.claudeLoginMissing() ? 'Claude ist nicht angemeldet' : null;
    }
    if (!moreRuntimes[harness]) return `${name} ist in diesem norvd nicht eingebaut`;
    if (!computer?.available) {
      return `${name} läuft nur im eigenen Computer (${DOCKER_NAME}), und der ist gerade nicht verfügbar`;
    }
    const status = this.#engine.harness.known(harness);
    if (status && !status.installed) return `${name}-CLI fehlt im Computer-Image`;
    if (status && !status.login) return `${name} ist noch nicht angemeldet`;
    return null;
  }

  /** Why this model can't run although its harness can, such as "Opus-Limit bis 15:00"; null when it can. */
  modelReason(harness: Harness, model: string): string | null {
    const known = HARNESSES[harness].models[tierOf(harness, model)];
    const now = this.#now();
    const quota = known && exhaustedQuotas(this.#engine.store, now).get(modelQuota(harness, known.id));
    return quota ? limitText(known.label, quota, now) : null;
  }

  /** The model, or the most capable one of its harness that has quota left. */
  modelWithQuota(harness: Harness, model: string): string {
    if (this.modelReason(harness, model) === null) return model;
    const free = HARNESSES[harness].models.findLast(({ id }) => this.modelReason(harness, id) === null);
    return free?.id ?? model;
  }

  /** Like `reason`, for a run of this agent. Its computer may be on a node where the harness is not signed in. */
  agentReason(
    agent: Preferences,
    harness: Harness,
    settings = this.settings(),
    forOwner = true,
  ): string | null {
    const reason = this.reason(harness, settings, forOwner);
    if (reason !== null || agent.location === 'server' || this.#engine.runtime.name === 'mock') return reason;
    const node = this.#engine.harness.nodeWithoutLogin(harness, agent.id);
    return node && `${HARNESSES[harness].name} braucht auf „${node}“ einen API-Key`;
  }

  available(harness: Harness, settings = this.settings(), forOwner = true): boolean {
    return this.reason(harness, settings, forOwner) === null;
  }

  state(forOwner: boolean): HarnessOrderState {
    const settings = this.settings();
    const quotas = exhaustedQuotas(this.#engine.store, this.#now());
    const exhausted = HARNESS_IDS.flatMap((harness) => {
      const quota = quotas.get(harness);
      return quota ? [[harness, new Date(quota.until).toISOString()]] : [];
    });
    const modelLimits = HARNESS_IDS.flatMap((harness) => {
      const limits = HARNESSES[harness].models.flatMap(({ id }) => this.modelReason(harness, id) ?? []);
      return limits.length === 0 ? [] : [[harness, limits.join(', ')]];
    });
    const reasons = {
      claude: this.reason('claude', settings, forOwner),
      codex: this.reason('codex', settings, forOwner),
      grok: this.reason('grok', settings, forOwner),
    };
    return {
      ...settings,
      exhausted: Object.fromEntries(exhausted),
      modelLimits: Object.fromEntries(modelLimits),
      available: {
        claude: reasons.claude === null,
        codex: reasons.codex === null,
        grok: reasons.grok === null,
      },
      reasons,
      first: this.#pick(settings.order, settings, true, (harness) => reasons[harness]),
    };
  }

  /** The harness for new agents and for jobs without an agent, `preferred` if it can run; null if none can. */
  first(forOwner = true, preferred?: Harness): Harness | null {
    const settings = this.settings();
    const order = preferred ? fallbackOrder(preferred, settings) : settings.order;
    const here = order.filter((harness) => this.#runsHere(harness));
    return this.#pick(here, settings, true, (harness) => this.reason(harness, settings, forOwner));
  }

  /** Whether this machine can run the harness. A job without an agent cannot use a node's Docker. */
  #runsHere(harness: Harness): boolean {
    const { runtime, computer } = this.#engine;
    return harness === 'claude' || runtime.name === 'mock' || computer?.local.available === true;
  }

  /** All reasons why an agent with this first choice cannot run, in one text. */
  chainReason(preferred: Harness, forOwner: boolean): string {
    const settings = this.settings();
    const reasons = fallbackOrder(preferred, settings).map((harness) =>
      this.reason(harness, settings, forOwner),
    );
    return reasons.filter((reason) => reason !== null).join('; ');
  }

  // The harness of an agent

  resolve(agent: Preferences, forOwner: boolean): Resolved {
    const settings = this.settings();
    const { harness: own, model, chatModel } = agent;
    const reasonOf = (harness: Harness) => this.agentReason(agent, harness, settings, forOwner);
    const harness = this.#pick(fallbackOrder(own, settings), settings, own === 'claude', reasonOf);
    if (harness === null) return { harness, model, chatModel: chatModel || null, reason: null };
    const modelOf = (name: string, kind: 'model' | 'chatModel') =>
      this.modelWithQuota(harness, harness === own ? name : modelForHarness(own, harness, name, kind));
    return {
      harness,
      model: modelOf(model, 'model'),
      chatModel: chatModel ? modelOf(chatModel, 'chatModel') : null,
      reason: harness === own ? null : reasonOf(own),
    };
  }

  /** A copy of the agent for one run, with the harness and the models that are available now. */
  effective(agent: Agent, forOwner: boolean): Agent {
    const { harness, model, chatModel } = this.resolve(agent, forOwner);
    const isOwn =
      harness === agent.harness && model === agent.model && chatModel === (agent.chatModel || null);
    return harness === null || isOwn ? agent : { ...agent, harness, model, chatModel };
  }

  /**
   * The line that tells a chat that the agent has changed its harness or model or has returned to its own; null if
   * nothing changed.
   */
  switchNote(chatId: string, stored: Agent, running: Agent, forOwner: boolean): string | null {
    const reason = () =>
      this.agentReason(stored, stored.harness, this.settings(), forOwner) ??
      this.modelReason(stored.harness, stored.chatModel || stored.model);
    return switchNote(this.#engine.store, { chatId, stored, running, forOwner, reason });
  }

  // Jobs without an agent

  /**
   * Runs a small model job on the harness of the chat's agent, or on the next one if that can't run or has no quota
   * left. Never rejects: the result describes a failure.
   */
  helperRun(input: HelperRunInput): Promise<HelperRunResult> {
    return helperRun(this.#engine, input);
  }

  /** Removes the folders of interrupted helper runs. Call at start-up. */
  removeLeftovers(): void {
    removeLeftovers(this.#engine.daemonOptions.dataDir);
  }

  /**
   * The first of these harnesses that can run. With `resort`, Claude is tried as a last resort even if it seems
   * signed out, because that check can be wrong. The run then reports what is missing.
   */
  #pick(
    harnesses: Harness[],
    settings: HarnessOrderSettings,
    resort: boolean,
    reasonOf: (harness: Harness) => string | null,
  ): Harness | null {
    const free = harnesses.find((harness) => reasonOf(harness) === null);
    if (free) return free;
    const lacksOnlyLogin = !settings.disabled.includes('claude') && this.exhaustedUntil('claude') === null;
    return resort && lacksOnlyLogin ? 'claude' : null;
  }

  #now(): number {
    return this.#engine.now().getTime();
  }

  #changed(): void {
    this.#scheduleExpiry();
    this.#engine.emit({ type: 'harness.updated' });
  }

  #scheduleExpiry(): void {
    clearTimeout(this.#timer);
    const now = this.#now();
    const ends = [...exhaustedQuotas(this.#engine.store, now).values()].map(({ until }) => until);
    if (ends.length === 0) return;
    const wait = Math.min(Math.min(...ends) - now + 1000, MAX_TIMER_MS);
    this.#timer = setTimeout(() => this.#changed(), wait).unref();
  }

  #startWaitingJobs(): void {
    if (this.#waiting.size === 0 || this.first() === null) return;
    const jobs = [...this.#waiting.values()];
    // Clear the list before starting the jobs: one that still finds no harness adds itself again.
    this.#waiting.clear();
    for (const job of jobs) {
      start(job).catch((error) => console.warn('[norvd] Nachholen nach Harness-Wechsel:', error));
    }
  }
}

/** Tasks that were stopped in the middle don't go on at that time, so the text must not promise an attempt. */
function limitText(name: string, { until, isEstimate }: ExhaustedQuota, now: number): string {
  const time = untilText(until, now);
  return isEstimate ? `${name}-Limit, nächster Versuch ab ${time} möglich` : `${name}-Limit bis ${time}`;
}

function fallbackOrder(preferred: Harness, { order }: HarnessOrderSettings): Harness[] {
  return [preferred, ...order.filter((harness) => harness !== preferred)];
}

/** Turns a job's synchronous error into a rejected promise. */
async function start(job: () => unknown): Promise<void> {
  await job();
}
