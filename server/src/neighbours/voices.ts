import type { Agent } from '@norv/shared/records/agent';
import type { VoiceCandidate, VoiceInfo, VoiceLanguage, VoicesStatus, VoiceWish } from '@norv/shared/voice';
import { HttpError } from '#base/http-error.ts';
import type { ResolvedVoice } from '#services/voice/resolve.ts';
import { missing } from './missing.ts';

/** The voices with which agents speak in calls, over all connected providers. */
export interface Voices {
  status(): VoicesStatus;
  /** The main language. */
  language(): string;
  languages(): Promise<VoiceLanguage[]>;
  setLanguage(code: string): void;
  setDefault(provider: string | null): void;
  /** Null removes it. */
  setKey(provider: string, key: string | null): void;
  /** Adds a provider of one's own. */
  saveCustom(provider: unknown): void;

  voices(provider: string): Promise<VoiceInfo[]>;
  /** One spoken sentence: 16 bit, mono, 24 kHz. */
  preview(provider: string, voice: string, text: string, tempo?: number): Promise<Uint8Array>;
  /** The best voice for an agent that doesn't exist yet. */
  forProposal(name: string, wish: VoiceWish): Promise<VoiceCandidate | null>;
  /** The best voice for an agent, and two others. */
  proposals(agentId: string, config?: { wish?: VoiceWish }): Promise<VoiceCandidate[]>;
  /** The voice that an agent speaks with in a call; null for the browser's voice. */
  forAgent(agent: Agent): Promise<ResolvedVoice | null>;
  /** The substitute for a voice whose provider failed during the call; null for the browser's voice. */
  fallbackFor(agent: Agent, current: ResolvedVoice): Promise<ResolvedVoice | null>;
  /** One for each agent that has none. */
  bulkProposal(): Promise<
    { agentId: string; provider: string; voice: string; voiceName: string; wish: VoiceWish }[]
  >;
}

export const noVoices = (): Voices => ({
  status: () => ({ provider: [], default: null, language: 'de' }),
  language: () => 'de',
  languages: async () => [],
  setLanguage: () => missing('Stimmen'),
  setDefault: () => missing('Stimmen'),
  setKey: () => missing('Stimmen'),
  saveCustom: () => missing('Stimmen'),

  voices: async () => noKey(),
  preview: async () => noKey(),
  forProposal: async () => null,
  proposals: async () => [],
  forAgent: async () => null,
  fallbackFor: async () => null,
  bulkProposal: async () => [],
});

function noKey(): never {
  throw new HttpError(409, 'Für diesen Anbieter ist kein Key hinterlegt.');
}
