import type { VoiceAge, VoiceGender, VoiceLanguage, VoiceWish } from '@norv/shared/voice';
import { HttpError } from '#base/http-error.ts';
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

  voices(provider: string): Promise<Voice[]>;
  /** One spoken sentence: 16 bit, mono, 24 kHz. */
  preview(provider: string, voice: string, text: string, tempo?: number): Promise<Uint8Array>;
  /** The best voice for an agent that doesn't exist yet. */
  forProposal(name: string, wish: VoiceWish): Promise<VoiceProposal | null>;
  /** The best voice for an agent, and two others. */
  proposals(agentId: string, config?: { wish?: VoiceWish }): Promise<VoiceProposal[]>;
  /** One for each agent that has none. */
  bulkProposal(): Promise<
    { agentId: string; provider: string; voice: string; voiceName: string; wish: VoiceWish }[]
  >;
}

export interface Voice {
  id: string;
  name: string;
  languages?: string[];
  gender?: VoiceGender;
  age?: VoiceAge;
  traits?: string[];
  previewUrl?: string | null;
  /** Made for this account. */
  custom?: boolean;
}

export type VoiceProposal = Voice & { provider: string };

export interface VoicesStatus {
  provider: {
    id: string;
    name: string;
    kind: 'catalog' | 'openai-compatible' | 'template';
    connected: boolean;
    /** Where to get a key. */
    help?: string;
  }[];
  default: string | null;
  language: string;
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
  bulkProposal: async () => [],
});

function noKey(): never {
  throw new HttpError(409, 'Für diesen Anbieter ist kein Key hinterlegt.');
}
