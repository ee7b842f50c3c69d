/** The voices of the connected providers, and the languages that they speak. */

import { errorText } from '@norv/shared/errors';
import {
  LANGUAGE_NAMES,
  type VoiceCandidate,
  type VoiceInfo,
  type VoiceLanguage,
} from '@norv/shared/team/voice';
import { withTimeout } from '#base/async/with-timeout.ts';
import { MULTILINGUAL } from './languages.ts';

const FRESH_MS = 600_000;
/** How long a call waits for a list that was never loaded. */
const URGENT_WAIT_MS = 1_500;

interface CachedList {
  loadedAt: number;
  voices: readonly VoiceCandidate[];
}

/** Caches each provider's voices for ten minutes. A provider that fails keeps its last list. */
export class VoiceLists {
  readonly #load: (providerId: string) => Promise<VoiceInfo[]>;
  readonly #now: () => number;
  readonly #lists = new Map<string, CachedList>();
  readonly #loading = new Map<string, Promise<void>>();

  constructor(load: (providerId: string) => Promise<VoiceInfo[]>, now: () => number) {
    this.#load = load;
    this.#now = now;
  }

  /**
   * The voices of these providers, in their order. With `isUrgent`, an old list is returned at once and renewed in the
   * background, so that a provider that does not answer cannot delay a call.
   */
  async voices(providerIds: readonly string[], { isUrgent = false } = {}): Promise<VoiceCandidate[]> {
    await Promise.all(
      providerIds.map((id) => {
        const list = this.#lists.get(id);
        if (list && this.#now() - list.loadedAt < FRESH_MS) return undefined;
        const renewed = this.#renew(id);
        if (!isUrgent) return renewed;
        return list ? undefined : withTimeout(URGENT_WAIT_MS, renewed);
      }),
    );
    return providerIds.flatMap((id) => this.#lists.get(id)?.voices ?? []);
  }

  /** Forgets a provider's list. Call this when its key or address changes. */
  drop(providerId: string): void {
    this.#lists.delete(providerId);
    this.#loading.delete(providerId);
  }

  /** Loads the list again. Never rejects. Simultaneous callers share one request. */
  #renew(providerId: string): Promise<void> {
    const running = this.#loading.get(providerId);
    if (running) return running;
    const renewal = this.#load(providerId)
      .then((voices) => {
        // The list was dropped meanwhile, so this one belongs to the former key.
        if (this.#loading.get(providerId) !== renewal) return;
        const candidates = voices.map((voice) => ({ ...voice, provider: providerId }));
        this.#lists.set(providerId, { loadedAt: this.#now(), voices: candidates });
      })
      .catch((error: unknown) => {
        console.warn(`[norvd] Stimmen von ${providerId} nicht ladbar: ${errorText(error)}`);
      })
      .finally(() => {
        if (this.#loading.get(providerId) === renewal) this.#loading.delete(providerId);
      });
    this.#loading.set(providerId, renewal);
    return renewal;
  }
}

/** Counts the voices per language: those that name the language, plus those that speak every language. */
export function countLanguages(voices: readonly VoiceCandidate[], mainLanguage: string): VoiceLanguage[] {
  const known = [mainLanguage, ...Object.keys(LANGUAGE_NAMES)];
  const native = new Map(known.map((code) => [code, { voices: 0, providers: new Set<string>() }]));
  const multilingual = { voices: 0, providers: new Set<string>() };
  for (const { provider, languages } of voices) {
    for (const code of languages?.length ? languages : [MULTILINGUAL]) {
      const count = code === MULTILINGUAL ? multilingual : (native.get(code) ?? newCount());
      if (code !== MULTILINGUAL) native.set(code, count);
      count.voices++;
      count.providers.add(provider);
    }
  }
  return [...native]
    .map(([code, count]) => ({
      code,
      name: LANGUAGE_NAMES[code] ?? code,
      voices: count.voices + multilingual.voices,
      native: count.voices,
      provider: [...new Set([...count.providers, ...multilingual.providers])],
    }))
    .sort((one, other) => other.native - one.native || one.name.localeCompare(other.name, 'de'));
}

function newCount() {
  return { voices: 0, providers: new Set<string>() };
}
