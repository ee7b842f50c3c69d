import type { SpeechStatus } from '@norv/shared/records/state';
import type {
  AgentVoice,
  VoiceCandidate,
  VoiceInfo,
  VoiceLanguage,
  VoicesStatus,
  VoiceWish,
} from '@norv/shared/voice';
import { get, post, put } from './untyped-requests.ts';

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
  voices: () => get<VoicesStatus>('/api/voices'),
  voiceLanguages: () => get<VoiceLanguage[]>('/api/voices/languages'),
  setVoiceLanguage: (language: string) => put<VoicesStatus>('/api/voices/language', { language }),
  setDefaultVoice: (voice: string | null) => put<VoicesStatus>('/api/voices/default', { default: voice }),
  setVoicesKey: (provider: string, key: string) =>
    put<VoicesStatus>(`/api/voices/${encodeURIComponent(provider)}/key`, { key }),
  listVoices: (provider: string) => get<VoiceInfo[]>(`/api/voices/${encodeURIComponent(provider)}/list`),
  addCustomVoiceProvider: (provider: object) => post<VoicesStatus>('/api/voices/custom', provider),
  /** Returns a spoken sample as 16-bit mono PCM at 24 kHz, encoded in Base64. */
  previewVoice: (preview: VoicePreview) => post<{ pcm: string }>('/api/voices/preview', preview),
  /** Returns the voice that a proposed agent would get. */
  voiceForProposal: (name: string, role: string, wish?: VoiceWish) =>
    post<{ wish: VoiceWish; voice: VoiceCandidate | null }>('/api/voices/for-proposal', {
      name,
      role,
      wish,
    }),
  agentVoice: (agentId: string) => get<AgentVoice>(`/api/agents/${agentId}/voice`),
  setAgentVoice: (agentId: string, voice: object) =>
    put<{ commit: string | null }>(`/api/agents/${agentId}/voice`, voice),
};
