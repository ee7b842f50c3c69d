/*
 * Maps the calls about speech and voices to their routes: keys, language, the default provider,
 * custom providers, previews and the voice of each agent. The calls work independently and keep no
 * state here.
 */
import type { CustomProvider, VoiceSample } from '@norv/shared/api/voices';
import type { VoiceConfigInfo, VoiceWish } from '@norv/shared/team/voice';
import { get, post, put } from './requests.ts';

export const voices = {
  speech: () => get('/api/speech'),
  setSpeechKey: (key: string) => put('/api/speech/key', { key }),
  voices: () => get('/api/voices'),
  voiceLanguages: () => get('/api/voices/languages'),
  setVoiceLanguage: (language: string) => put('/api/voices/language', { language }),
  // Sends the provider under the name `default`. Null is a permitted value too.
  setDefaultVoice: (provider: string | null) => put('/api/voices/default', { default: provider }),
  // The provider is in the path and its key in the body, unlike `setSpeechKey`, which needs no
  // provider.
  setVoicesKey: (provider: string, key: string) => put('/api/voices/:provider/key', { provider }, { key }),
  listVoices: (provider: string) => get('/api/voices/:provider/list', { provider }),
  addCustomVoiceProvider: (provider: CustomProvider) => post('/api/voices/custom', provider),
  previewVoice: (sample: VoiceSample) => post('/api/voices/preview', sample),
  voiceForProposal: (name: string, role: string, wish?: VoiceWish) =>
    post('/api/voices/for-proposal', { name, role, wish }),
  agentVoice: (id: string) => get('/api/agents/:id/voice', { id }),
  setAgentVoice: (id: string, changes: VoiceConfigInfo) => put('/api/agents/:id/voice', { id }, changes),
};
