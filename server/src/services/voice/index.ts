/**
 * The voices of agents in calls, from all connected providers.
 *
 * The owner connects providers with keys, or adds speech servers. Each agent's file contains a wish and possibly a
 * fixed voice. `forAgent` finds the voice of a call from these, and `bulkProposal` creates the card on which the
 * owner accepts voices for all agents. This service does not speak itself: it returns adapters, whose sessions do.
 *
 * Keep in mind:
 * - This folder also turns speech into text (`Speech` for recordings, `Detection` for a call).
 * - All sound inside the daemon and to its clients is 16-bit mono PCM at 24 kHz; `audio/response.ts` converts whatever
 *   a provider sends.
 * - `Speech.openAiKey()` and `Voices.provider()` add a row to the vault's log, so call them once per connection or
 *   call, and use `status()` to ask whether a provider is connected.
 * - Providers repeat a key that they refuse: pass every message of theirs through `withoutKey` before it is cut, logged
 *   or shown.
 * - Members choose voice, model and language, so a value goes into an address only through `urlPart`.
 * - Tests use `test/fakes/services/speech.ts`, which speaks all of these interfaces and fails on request.
 */

import type { CustomProvider } from '@norv/shared/api/voices';
import { errorText } from '@norv/shared/errors';
import { parseJson } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type {
  VoiceCandidate,
  VoiceConfigInfo,
  VoiceInfo,
  VoiceLanguage,
  VoicesStatus,
  VoiceWish,
} from '@norv/shared/team/voice';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { ElevenLabsVoice } from './adapters/elevenlabs.ts';
import { OPENAI_VOICES, OpenAiVoice } from './adapters/openai.ts';
import { TelnyxVoice } from './adapters/telnyx.ts';
import { TemplateVoice } from './adapters/template.ts';
import { customId, readCustomProvider, readStoredProviders } from './custom.ts';
import { languageCode, MULTILINGUAL } from './languages.ts';
import { countLanguages, VoiceLists } from './lists.ts';
import * as resolve from './resolve.ts';
import type { VoiceProvider } from './tts-session.ts';

export type { ResolvedVoice } from './resolve.ts';

export type VoicesEngine = Pick<Engine, 'store' | 'vault' | 'config' | 'speech' | 'now'>;

interface CatalogEntry {
  id: string;
  name: string;
  keyName: string;
  help: string;
  /** Estimated, in US dollars. */
  pricePer1kChars: number;
}

const VOICE_CATALOG: readonly CatalogEntry[] = [
  {
    id: 'openai',
    name: 'OpenAI',
    keyName: 'OPENAI_API_KEY',
    help: 'Derselbe Key wie für Sprachmemos.',
    pricePer1kChars: 0.015,
  },
  {
    id: 'telnyx',
    name: 'Telnyx',
    keyName: 'TELNYX_API_KEY',
    help: 'Mission Control → API Keys. Stimmen von Telnyx, AWS, Azure, ElevenLabs u. a.',
    pricePer1kChars: 0.02,
  },
  {
    id: 'elevenlabs',
    name: 'ElevenLabs',
    keyName: 'ELEVENLABS_API_KEY',
    help: 'Profil → API Keys bei elevenlabs.io',
    pricePer1kChars: 0.06,
  },
];

const CUSTOM_KEY = 'voices:custom';
const DEFAULT_KEY = 'voices:default';
const LANGUAGE_KEY = 'voices:language';

const PREVIEW_MAX = 300;
const PREVIEW_TEXT = 'Hi, so klinge ich im Anruf.';
const PREVIEW_TIMEOUT_MS = 60_000;

export class Voices {
  readonly engine: VoicesEngine;
  readonly lists: VoiceLists;

  constructor(engine: VoicesEngine) {
    this.engine = engine;
    this.lists = new VoiceLists(
      async (id) => this.#mustProvider(id).voices(),
      () => engine.now().getTime(),
    );
  }

  // Providers and settings.

  /** The state of all providers. Reads no key, so the vault's access log gets no entry. */
  status(): VoicesStatus {
    const catalog = VOICE_CATALOG.map(({ id, name, keyName, help }) => ({
      id,
      name,
      kind: 'catalog' as const,
      connected:
        this.engine.vault.systemSet(targetOf(id), keyName) ||
        (id === 'openai' && this.engine.speech.status().ready),
      help,
    }));
    const custom = this.custom().map((provider) => ({
      id: customId(provider),
      name: provider.name,
      kind: provider.kind,
      connected: true,
    }));
    return { provider: [...catalog, ...custom], default: this.#read(DEFAULT_KEY), language: this.language() };
  }

  connectedIds(): string[] {
    return this.status().provider.flatMap(({ id, connected }) => (connected ? [id] : []));
  }

  /** The providers that the owner added. */
  custom(): CustomProvider[] {
    return readStoredProviders(parseJson(this.#read(CUSTOM_KEY)));
  }

  /** Adds a provider, or replaces the one with the same kind and name. Throws `HttpError` 400 if it is not valid. */
  saveCustom(raw: unknown): void {
    const provider = readCustomProvider(raw);
    const id = customId(provider);
    const others = this.custom().filter((other) => customId(other) !== id);
    this.engine.store.writeSetting(CUSTOM_KEY, JSON.stringify([...others, provider]));
    this.lists.drop(id);
  }

  /** Stores the key of a provider; null or an empty text removes it. */
  setKey(id: string, key: string | null): void {
    this.engine.vault.setSystem(targetOf(id), keyNameOf(id), key?.trim() || null, `Stimme (${id})`);
    this.lists.drop(id);
  }

  setDefault(providerId: string | null): void {
    this.engine.store.writeSetting(DEFAULT_KEY, providerId);
  }

  /** The id of the provider that is preferred when voices are assigned. */
  preferredProvider(): string | null {
    return this.#read(DEFAULT_KEY)?.split('/', 1)[0] || null;
  }

  /** The main language, as an ISO 639-1 code. */
  language(): string {
    return this.#read(LANGUAGE_KEY) || 'de';
  }

  setLanguage(raw: string): void {
    const code = languageCode(raw);
    if (!code || code === MULTILINGUAL) throw new HttpError(400, 'Sprache als Kürzel, z. B. de, en, fr');
    this.engine.store.writeSetting(LANGUAGE_KEY, code);
  }

  /** The languages that the connected providers offer, and every known one. */
  async languages(): Promise<VoiceLanguage[]> {
    return countLanguages(await this.lists.voices(this.connectedIds()), this.language());
  }

  /** The adapter of a provider, or null without a key. Reads the key, so keep the adapter for a whole call. */
  provider(id: string): VoiceProvider | null {
    const custom = this.custom().find((provider) => customId(provider) === id);
    if (custom?.kind === 'template') return new TemplateVoice(id, custom, this.#key(id));
    if (custom) return new OpenAiVoice(id, { ...custom, key: this.#key(id) });

    const key = VOICE_CATALOG.some((entry) => entry.id === id) ? this.#key(id) : null;
    if (!key) return null;
    if (id === 'telnyx') return new TelnyxVoice(key);
    if (id === 'elevenlabs') return new ElevenLabsVoice(key);
    return new OpenAiVoice(id, { key, baseUrl: this.engine.speech.baseUrl, voices: OPENAI_VOICES });
  }

  /** The estimated price of 1,000 characters, in US dollars. */
  price(id: string): number {
    const entry =
      VOICE_CATALOG.find((known) => known.id === id) ??
      this.custom().find((provider) => customId(provider) === id);
    return entry?.pricePer1kChars ?? 0;
  }

  /** The voices of a provider, without the cache. */
  async voices(id: string): Promise<VoiceInfo[]> {
    const provider = this.#mustProvider(id);
    return provider.voices().catch((error: unknown) => {
      throw new HttpError(502, errorText(error));
    });
  }

  /** Speaks one sentence: 16-bit mono PCM at 24 kHz, in one piece. */
  async preview(providerId: string, voice: string, text: string, tempo = 1): Promise<Uint8Array> {
    const provider = this.#mustProvider(providerId);
    if (!voice) throw new HttpError(400, 'Stimme fehlt');
    const session = provider.session({ voice, language: this.language(), tempo });
    const chunks: Buffer[] = [];
    let failure: string | null = null;
    const timer = setTimeout(() => {
      failure = 'Der Anbieter braucht zu lange';
      session.cancel();
    }, PREVIEW_TIMEOUT_MS);
    await new Promise<void>((end) => {
      session.on('audio', (_sentence, pcm) => chunks.push(pcm));
      session.on('failed', ({ message }) => {
        failure = message;
      });
      session.on('end', end);
      session.send(cut(text.trim(), PREVIEW_MAX) || PREVIEW_TEXT);
      session.close();
    });
    clearTimeout(timer);
    if (failure === null && chunks.length === 0) failure = 'Der Anbieter hat keinen Ton geschickt';
    if (failure !== null) throw new HttpError(502, failure);
    return Buffer.concat(chunks);
  }

  // Voices of agents.

  /** Up to three voices for an agent, best first. Without `config`, the wish is read from the agent's file. */
  proposals(
    agentId: string,
    config?: VoiceConfigInfo,
    options?: resolve.ProposalOptions,
  ): Promise<VoiceCandidate[]> {
    return resolve.proposals(this, agentId, config ?? this.engine.config.voice(agentId) ?? {}, options);
  }

  /** The best voice for an agent that does not exist yet. */
  async forProposal(name: string, wish: VoiceWish): Promise<VoiceCandidate | null> {
    const [best = null] = await this.proposals(`new:${name}`, { wish });
    return best;
  }

  /** A voice for each agent of the owner that has none, or one that does not speak its language. */
  bulkProposal(): Promise<resolve.BulkEntry[]> {
    return resolve.bulkProposal(this);
  }

  /**
   * The voice of a call; null if the browser has to speak. A voice that is chosen here for an agent without a fixed
   * one is stored as its fixed voice.
   */
  forAgent(agent: Agent): Promise<resolve.ResolvedVoice | null> {
    return resolve.forAgent(this, agent);
  }

  /** The substitute for a provider that fails during a call; null if the browser has to speak. */
  fallbackFor(agent: Agent, current: resolve.ResolvedVoice): Promise<resolve.ResolvedVoice | null> {
    return resolve.fallbackFor(this, agent, current);
  }

  #mustProvider(id: string): VoiceProvider {
    const provider = this.provider(id);
    if (!provider) throw new HttpError(409, 'Für diesen Anbieter ist kein Key hinterlegt.');
    return provider;
  }

  #key(id: string): string | null {
    const key = this.engine.vault.systemResolve(targetOf(id), keyNameOf(id));
    return key || (id === 'openai' ? this.engine.speech.openAiKey() : null);
  }

  #read(key: string): string | null {
    return this.engine.store.readSetting(key)?.value ?? null;
  }
}

/** The target to which the vault binds a provider's key. */
function targetOf(id: string): string {
  return `voice:${id}`;
}

function keyNameOf(id: string): string {
  const entry = VOICE_CATALOG.find((known) => known.id === id);
  return entry?.keyName ?? `${id.replace(/[^A-Za-z0-9]/g, '_').toUpperCase()}_API_KEY`;
}
