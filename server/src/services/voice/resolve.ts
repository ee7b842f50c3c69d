/** Chooses voices for agents: for proposals, for the card with voices and for calls. */

import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import { OWNER_ID } from '@norv/shared/team/people';
import type { VoiceCandidate, VoiceConfigInfo, VoiceWish } from '@norv/shared/team/voice';
import { Slices } from '#base/async/slices.ts';
import { assignVoice, voiceRef } from './assign.ts';
import type { Voices } from './index.ts';
import { languageCode, speaksLanguage } from './languages.ts';
import type { VoiceProvider } from './tts-session.ts';
import { wishFrom } from './wishes.ts';

/** The voice of a call, with everything that is needed to speak. */
export interface ResolvedVoice {
  provider: VoiceProvider;
  providerId: string;
  /** The provider's id of the voice. */
  voice: string;
  /** The language for speaking and recognition, as an ISO 639-1 code. */
  language: string;
  model: string | null;
  tempo: number;
  /** Estimated, in US dollars. */
  pricePer1kChars: number;
  fallback: { providerId: string; voice: string } | null;
}

/** An agent's line on the card with voices. */
export interface BulkEntry {
  agentId: string;
  provider: string;
  voice: string;
  voiceName: string;
  wish: VoiceWish;
}

export interface ProposalOptions {
  excludeProvider?: string;
  /** Voices that count as taken besides those of other agents, as `voiceRef` gives them. */
  taken?: ReadonlySet<string>;
  /** Do not wait for slow providers. */
  isUrgent?: boolean;
}

export async function proposals(
  voices: Voices,
  agentId: string,
  { wish = {} }: VoiceConfigInfo,
  { excludeProvider, taken = new Set(), isUrgent }: ProposalOptions = {},
): Promise<VoiceCandidate[]> {
  const providers = voices.connectedIds().filter((id) => id !== excludeProvider);
  if (providers.length === 0) return [];
  const candidates = await voices.lists.voices(providers, { isUrgent });
  const allSettings = await voiceSettings(voices);
  allSettings.delete(agentId);
  return assignVoice(wish, candidates, {
    agentId,
    taken: new Set([...taken, ...fixedVoices(allSettings)]),
    preferred: voices.preferredProvider(),
    language: voices.language(),
  });
}

/** Pauses between agents, because this takes seconds with hundreds of agents and thousands of voices. */
export async function bulkProposal(voices: Voices): Promise<BulkEntry[]> {
  const connected = voices.connectedIds();
  if (connected.length === 0) return [];
  const candidates = await voices.lists.voices(connected);
  const byRef = new Map(
    candidates.map((candidate) => [voiceRef(candidate.provider, candidate.id), candidate]),
  );
  const allSettings = await voiceSettings(voices);
  const taken = new Set(fixedVoices(allSettings));
  const options = { taken, preferred: voices.preferredProvider(), language: voices.language() };

  const entries: BulkEntry[] = [];
  const slices = new Slices();
  for (const { id: agentId, name, role, configError } of voices.engine.store.agentsFor(OWNER_ID)) {
    await slices.pause();
    const settings = allSettings.get(agentId);
    if (settings === undefined || configError) continue;
    const { provider, voice, wish = wishFrom(name, role) } = settings;
    if (provider && voice) {
      // Keep the chosen voice, because its provider may be connected again.
      if (!connected.includes(provider)) continue;
      const language = languageCode(wish.language) ?? options.language;
      if (speaksLanguage(byRef.get(voiceRef(provider, voice))?.languages, language)) continue;
    }
    const [best] = assignVoice(wish, candidates, { ...options, agentId });
    if (!best) continue;
    taken.add(voiceRef(best.provider, best.id));
    entries.push({ agentId, provider: best.provider, voice: best.id, voiceName: best.name, wish });
  }
  return entries;
}

export async function forAgent(voices: Voices, agent: Agent): Promise<ResolvedVoice | null> {
  const { config } = voices.engine;
  const settings = config.voice(agent.id) ?? {};
  const common = {
    language: languageCode(settings.wish?.language) ?? voices.language(),
    tempo: settings.tempo ?? 1,
    fallback: splitRef(settings.fallback),
  };
  const isFixed = Boolean(settings.provider && settings.voice);
  if (settings.provider && settings.voice) {
    const fixed = withProvider(voices, settings.provider, settings.voice);
    if (fixed) return { ...common, ...fixed, model: settings.model ?? null };
  }

  const wish = settings.wish ?? wishFrom(agent.name, agent.role);
  const [best] = await proposals(voices, agent.id, { wish }, { isUrgent: true });
  const chosen = best && withProvider(voices, best.provider, best.id);
  if (!chosen) return null;
  // Do not replace a fixed voice in the file, because its provider may be connected again.
  if (!isFixed) keepVoice(voices, agent, best);
  return { ...common, ...chosen, model: null };
}

export async function fallbackFor(
  voices: Voices,
  agent: Agent,
  current: ResolvedVoice,
): Promise<ResolvedVoice | null> {
  const { fallback, providerId: failed } = current;
  const replaced = (substitute: ReturnType<typeof withProvider>) =>
    substitute && { ...current, ...substitute, model: null, fallback: null };

  const named =
    fallback && fallback.providerId !== failed
      ? withProvider(voices, fallback.providerId, fallback.voice)
      : null;
  if (named) return replaced(named);
  const settings = voices.engine.config.voice(agent.id) ?? {};
  const [best] = await proposals(voices, agent.id, settings, { excludeProvider: failed, isUrgent: true });
  return best ? replaced(withProvider(voices, best.provider, best.id)) : null;
}

function withProvider(voices: Voices, providerId: string, voice: string) {
  const provider = voices.provider(providerId);
  return provider && { provider, providerId, voice, pricePer1kChars: voices.price(providerId) };
}

/**
 * Stores the chosen voice in the agent's file, so that no other agent gets it. A failure is only logged, and the call
 * goes on.
 */
function keepVoice(voices: Voices, agent: Agent, { provider, id: voice }: VoiceCandidate): void {
  const { config } = voices.engine;
  try {
    // A person may have chosen a voice while the lists were loading.
    if (!config.voice(agent.id)?.voice) config.setVoice(agent.id, { provider, voice }, 'system');
  } catch (error) {
    console.warn(`[norvd] Stimme für ${agent.name} nicht gespeichert: ${errorText(error)}`);
  }
}

/**
 * The voice settings of all agents that are not archived, including private ones. They are empty for an agent without
 * any.
 */
async function voiceSettings({ engine }: Voices): Promise<Map<string, VoiceConfigInfo>> {
  const allSettings = new Map<string, VoiceConfigInfo>();
  const slices = new Slices();
  for (const { id } of engine.store.agents()) {
    // An agent may be archived during a pause.
    if (engine.store.archived(id) === null) allSettings.set(id, engine.config.voice(id) ?? {});
    await slices.pause();
  }
  return allSettings;
}

function fixedVoices(allSettings: ReadonlyMap<string, VoiceConfigInfo>): string[] {
  return [...allSettings.values()].flatMap(({ provider, voice }) =>
    provider && voice ? voiceRef(provider, voice) : [],
  );
}

function splitRef(reference: string | undefined): ResolvedVoice['fallback'] {
  const slash = reference?.indexOf('/') ?? -1;
  if (!reference || slash < 0) return null;
  return { providerId: reference.slice(0, slash), voice: reference.slice(slash + 1) };
}
