/*
 * Holds fixed answers about harnesses and voices. The handlers look at neither the request nor the
 * state, so `/api/voices/:id/list` gives the same list for every provider. The records are made
 * once when the module loads and are shared by all fakes in the process, so a test shouldn't
 * change them.
 */
import type { HarnessOrderState, HarnessStatus } from '../../../shared/src/harness.ts';
import type { AgentVoice, VoiceCandidate, VoiceInfo, VoicesStatus } from '../../../shared/src/team/voice.ts';
import type { Handler } from './daemon.ts';

/**
 * `ready` has to agree with `available` and `reasons` in `order`: `codex` has no login here, and
 * there it is unavailable with the matching reason.
 */
const harnesses: HarnessStatus[] = [
  {
    id: 'claude',
    installed: true,
    version: '2.4.1',
    login: 'subscription',
    ready: true,
    hint: null,
    signIn: null,
  },
  { id: 'codex', installed: true, version: '0.98.0', login: null, ready: false, hint: null, signIn: null },
  { id: 'grok', installed: true, version: '1.2.0', login: 'api-key', ready: true, hint: null, signIn: null },
];

const order: HarnessOrderState = {
  order: ['claude', 'codex', 'grok'],
  disabled: [],
  exhausted: {},
  available: { claude: true, codex: false, grok: true },
  reasons: { claude: null, codex: 'Codex ist nicht angemeldet', grok: null },
  first: 'claude',
};

/**
 * Each property follows from the index, so tests can rely on it: `voice-1` has the long name,
 * `voice-2` is the custom one, and `voice-4`, `voice-9` and so on speak English.
 */
const voices: VoiceInfo[] = Array.from({ length: 3000 }, (_, index) => ({
  id: `voice-${index}`,
  name: index === 1 ? 'Annegret — ruhige Erzählerin für lange Texte' : `Stimme ${index}`,
  languages: index % 5 === 4 ? ['en'] : ['de'],
  gender: index % 2 === 0 ? 'female' : 'male',
  traits: ['warm', 'calm'],
  custom: index === 2,
}));

/**
 * The first three voices, so the long name and the custom voice are among the proposals.
 */
const candidates: VoiceCandidate[] = voices
  .slice(0, 3)
  .map((voice) => ({ ...voice, provider: 'elevenlabs' }));

const status: VoicesStatus = {
  provider: [
    { id: 'openai', name: 'OpenAI', kind: 'catalog', connected: false },
    { id: 'elevenlabs', name: 'ElevenLabs', kind: 'catalog', connected: true },
    { id: 'openai-compatible:kokoro', name: 'kokoro', kind: 'openai-compatible', connected: true },
  ],
  default: null,
  language: 'de',
};

const agentVoice: AgentVoice = {
  config: { wish: { gender: 'female', character: ['warm'] } },
  proposals: candidates,
};

/** Three harnesses in different states, and a provider with more voices than fit on a page. */
export const harnessRoutes: Record<string, Handler> = {
  'GET /api/harness': () => harnesses,
  'GET /api/harness/order': () => order,
  'GET /api/voices': () => status,
  'GET /api/voices/:id/list': () => voices,
  'GET /api/agents/:id/voice': () => agentVoice,
  'POST /api/voices/for-proposal': () => ({ wish: { gender: 'female' }, voice: candidates[0] }),
};
