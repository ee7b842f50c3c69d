import type { VoiceProvider } from './tts-session.ts';

/** What a call speaks with. */
export interface ResolvedVoice {
  provider: VoiceProvider;
  providerId: string;
  /** The provider's id of the voice. */
  voice: string;
  /** For speaking and for recognition. */
  language: string;
  model: string | null;
  tempo: number;
  /** Estimated, in US dollars. */
  pricePer1kChars: number;
  fallback: { providerId: string; voice: string } | null;
}
