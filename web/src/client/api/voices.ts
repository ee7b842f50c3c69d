import type { SpeechStatus } from '@norv/shared/records/state';
import type { VoiceLanguage, VoiceWish } from '@norv/shared/voice';
import { get, type Later, post, put } from './requests.ts';

export interface VoicePreview {
  provider: string;
  voice: string;
  text?: string;
  tempo?: number;
}

export const voices = {
  speech: () => get<SpeechStatus>('/api/speech'),
  /** An empty key removes the stored one. */
  setSpeechKey: (key: string) => put<SpeechStatus>('/api/speech/key', { key }),
  voices: () => get<Later<'VoicesStatus'>>('/api/voices'),
  voiceLanguages: () => get<VoiceLanguage[]>('/api/voices/languages'),
  setVoiceLanguage: (language: string) => put<Later<'VoicesStatus'>>('/api/voices/language', { language }),
  setDefaultVoice: (voice: string | null) =>
    put<Later<'VoicesStatus'>>('/api/voices/default', { default: voice }),
  setVoicesKey: (provider: string, key: string) =>
    put<Later<'VoicesStatus'>>(`/api/voices/${encodeURIComponent(provider)}/key`, { key }),
  listVoices: (provider: string) => get<Later<'Voice'>[]>(`/api/voices/${encodeURIComponent(provider)}/list`),
  addCustomVoiceProvider: (provider: object) => post<Later<'VoicesStatus'>>('/api/voices/custom', provider),
  /** Mono sound of 16 bits at 24 kHz, in Base64. */
  previewVoice: (preview: VoicePreview) => post<{ pcm: string }>('/api/voices/preview', preview),
  /** The voice that an agent would get who is only proposed yet. */
  voiceForProposal: (name: string, role: string, wish?: VoiceWish) =>
    post<{ wish: VoiceWish; voice: Later<'VoiceCandidate'> | null }>('/api/voices/for-proposal', {
      name,
      role,
      wish,
    }),
};
