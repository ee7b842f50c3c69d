/**
 * Decides which embedding model is used: the one that the owner has chosen, or with "auto" the local service before the
 * hosted one. A local model that is missing is downloaded first.
 */

import { errorText } from '@norv/shared/errors';
import type { MemoryStatus } from '@norv/shared/records/memory';
import type { Memory } from '../index.ts';
import type { MemoryEngine } from '../types.ts';
import type { Embedder } from './embedder.ts';
import { HashEmbedder } from './embedders/hash.ts';
import { embedderFrom } from './embedders/index.ts';
import { OllamaEmbedder } from './embedders/ollama.ts';
import { OpenAiEmbedder } from './embedders/openai.ts';
import type { Models } from './models.ts';

/** The embedding services and the API key are checked at most this often. */
const CHECK_EVERY_MS = 60_000;

export class ModelChoice {
  /** The download of a local model that is under way or has failed. */
  loading: MemoryStatus['loading'] = null;
  /** Why no model could be chosen. */
  hint: string | null = null;
  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  readonly #models: Models;
  #choosing: Promise<void> | null = null;
  /** Cancels the download for the previous choice. */
  #preparing: AbortController | null = null;
  #lastChoiceMs = 0;
  #lastOllamaCheckMs = 0;

  constructor(engine: MemoryEngine, memory: Memory, models: Models) {
    this.#engine = engine;
    this.#memory = memory;
    this.#models = models;
  }

  get isChoosing(): boolean {
    return this.#choosing !== null;
  }

  async idle(): Promise<void> {
    await this.#choosing;
  }

  stop(): void {
    this.#preparing?.abort();
  }

  /** Call at the start and on every tick. */
  maintain(): void {
    this.#keepTextsHere();
    if (!this.#models.active) this.#chooseModel();
    else this.#preferOllama();
    this.#maintainBuild();
  }

  /**
   * Call when the owner has chosen a model. One that differs from the active model is prepared in the background until
   * it can take over.
   */
  choose(choice: string): void {
    this.#preparing?.abort();
    this.loading = null;
    this.#keepTextsHere();
    if (choice !== 'auto') {
      const embedder = this.#chosen();
      if (embedder) this.#prepareInBackground(embedder);
      return;
    }
    this.#models.dismissBuild(this.#ollama().id);
    this.#lastChoiceMs = 0;
    this.#lastOllamaCheckMs = 0;
    if (!this.#models.active) this.#chooseModel();
  }

  /**
   * Stops sending texts to OpenAI once a local model is chosen, even if the local service isn't ready yet or never will
   * be. People choose a local model so that their texts stay here.
   */
  #keepTextsHere(): void {
    const isLocal = this.#memory.choice.startsWith('ollama:');
    if (isLocal && this.#models.active?.provider === 'openai') this.#models.retireActive();
  }

  #chooseModel(): void {
    const fixed = this.#memory.config.embedder;
    if (fixed) this.#models.deploy(fixed, { immediate: true });
    if (fixed !== undefined || this.#choosing) return;
    const nowMs = this.#engine.now().getTime();
    if (nowMs - this.#lastChoiceMs < CHECK_EVERY_MS) return;
    this.#lastChoiceMs = nowMs;
    if (this.#isMock) {
      this.#models.deploy(new HashEmbedder(), { immediate: true });
      return;
    }
    this.#choosing = this.#deployFirstAvailable()
      .catch((error) => console.warn('[norvd] Gedächtnis: Modellwahl', errorText(error)))
      .finally(() => {
        this.#choosing = null;
      });
  }

  async #deployFirstAvailable(): Promise<void> {
    const choice = this.#memory.choice;
    const openAi = () => new OpenAiEmbedder({ access: this.#engine.speech });
    const chosen = choice === 'auto' ? null : this.#chosen();
    const candidates = choice === 'auto' ? [this.#ollama(), openAi()] : chosen ? [chosen] : [];
    for (const embedder of candidates) {
      const { ok, hint } = await embedder.check();
      // The owner has made another choice during the check.
      if (this.#memory.choice !== choice || this.#models.active) return;
      if (ok) {
        this.#models.deploy(embedder, { immediate: true });
        this.hint = null;
        // The service was off when the owner chose it, and is available now.
        if (this.loading?.error) this.loading = null;
        console.log(`[norvd] Gedächtnis: Einbetten mit ${embedder.id}`);
        return;
      }
      this.hint = hint ?? 'nicht verfügbar';
    }
  }

  /** With "auto", switches to the local model as soon as its service is available. */
  #preferOllama(): void {
    const { active, building } = this.#models;
    if (this.#memory.config.embedder !== undefined || this.#isMock || this.#memory.choice !== 'auto') return;
    if (!active || active.provider === 'ollama' || building) return;
    const nowMs = this.#engine.now().getTime();
    if (nowMs - this.#lastOllamaCheckMs < CHECK_EVERY_MS) return;
    this.#lastOllamaCheckMs = nowMs;
    const ollama = this.#ollama();
    const check = async () => {
      const { ok } = await ollama.check();
      const isWanted = this.#memory.choice === 'auto' && this.#models.active?.provider !== 'ollama';
      if (ok && isWanted) this.#models.deploy(ollama);
    };
    void this.#memory.inBackground(check());
  }

  /** Discards a model in preparation that is no longer chosen, and downloads a model that its service lacks. */
  #maintainBuild(): void {
    const { building } = this.#models;
    if (!building || this.#memory.config.embedder !== undefined || this.loading || this.#preparing) return;
    const chosen = this.#chosen();
    if (building.id !== chosen?.id) this.#models.dismissBuild(chosen?.id);
    else if (chosen instanceof OllamaEmbedder && this.#models.lastHint(building.id)?.includes('fehlt')) {
      this.#prepareInBackground(chosen);
    }
  }

  #prepareInBackground(embedder: Embedder): void {
    const preparing = new AbortController();
    this.#preparing = preparing;
    const work = this.#prepareAndDeploy(embedder, preparing.signal).finally(() => {
      if (this.#preparing === preparing) this.#preparing = null;
    });
    void this.#memory.inBackground(work);
  }

  async #prepareAndDeploy(embedder: Embedder, signal: AbortSignal): Promise<void> {
    this.#models.dismissBuild(embedder.id);
    if (embedder instanceof OllamaEmbedder && embedder.id !== this.#models.active?.id) {
      if (!(await this.#isReady(embedder, signal))) return;
    }
    if (signal.aborted || this.#chosen()?.id !== embedder.id) return;
    this.#models.deploy(embedder);
    this.#memory.changed();
  }

  /**
   * Checks that the service has the model, and downloads a missing one. Returns false if that fails or the service is
   * not available.
   */
  async #isReady(embedder: OllamaEmbedder, signal: AbortSignal): Promise<boolean> {
    const { name } = embedder;
    const report = (loading: MemoryStatus['loading']) => {
      if (signal.aborted) return;
      this.loading = loading;
      this.#memory.changed();
    };
    const { ok, hint, isMissing } = await embedder.check();
    if (ok) return true;
    if (!isMissing) {
      report({ model: name, percent: null, error: hint });
      return false;
    }
    report({ model: name, percent: 0, error: null });
    try {
      await embedder.pull((percent) => {
        if (!signal.aborted) this.loading = { model: name, percent, error: null };
      }, signal);
    } catch (error) {
      report({ model: name, percent: null, error: errorText(error) });
      return false;
    }
    if (!signal.aborted) this.loading = null;
    this.#models.endPause(embedder.id);
    return true;
  }

  /** Returns the embedder of the owner's choice; with "auto" the local one. */
  #chosen(): Embedder | null {
    const { choice } = this.#memory;
    return choice === 'auto' ? this.#ollama() : embedderFrom(choice, this.#models.services);
  }

  #ollama(): OllamaEmbedder {
    return new OllamaEmbedder({ url: this.#models.services.ollamaUrl });
  }

  get #isMock(): boolean {
    return this.#engine.runtime.name === 'mock';
  }
}
