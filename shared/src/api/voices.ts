import type { SpeechStatus } from '../records/state.ts';
import type {
  AgentVoice,
  VoiceCandidate,
  VoiceConfigInfo,
  VoiceInfo,
  VoiceLanguage,
  VoicesStatus,
  VoiceWish,
} from '../team/voice.ts';

/** Speech recognition and agents' voices. */
export interface VoiceRoutes {
  'GET /api/speech': { answer: SpeechStatus };
  /** An empty key removes the stored one. The same applies to the keys of voice providers. */
  'PUT /api/speech/key': { body: { key: string }; answer: SpeechStatus };

  'GET /api/voices': { answer: VoicesStatus };
  'GET /api/voices/languages': { answer: VoiceLanguage[] };
  'PUT /api/voices/language': { body: { language: string }; answer: VoicesStatus };
  /** Sets the id of the preferred provider. */
  'PUT /api/voices/default': { body: { default: string | null }; answer: VoicesStatus };
  /** Adds a provider, or replaces the one with the same kind and name. */
  'POST /api/voices/custom': { body: CustomProvider; answer: VoicesStatus };
  'PUT /api/voices/:provider/key': { body: { key: string }; answer: VoicesStatus };

  'GET /api/voices/:provider/list': { answer: VoiceInfo[] };
  /** Speaks a sample. `pcm` is 16-bit mono PCM at 24 kHz, encoded in Base64. */
  'POST /api/voices/preview': { body: VoiceSample; answer: { pcm: string } };
  /**
   * The voice that a proposed agent would get. Without a wish, the daemon derives one from the agent's name and role.
   */
  'POST /api/voices/for-proposal': {
    body: { name: string; role: string; wish?: VoiceWish };
    answer: { wish: VoiceWish; voice: VoiceCandidate | null };
  };

  'GET /api/agents/:id/voice': { answer: AgentVoice };
  /** Changes the given settings. An empty text removes a setting. `commit` is null if nothing differs. */
  'PUT /api/agents/:id/voice': { body: VoiceConfigInfo; answer: { commit: string | null } };
}

export interface VoiceSample {
  provider: string;
  voice: string;
  /** The sentence to speak. Without one, the daemon uses its own. */
  text?: string;
  tempo?: number;
}

/** A speech provider that the owner adds: a server with OpenAI's interface, or a request template for any service. */
export type CustomProvider = CustomSpeechServer | CustomSpeechTemplate;

interface CustomSpeechServer {
  kind: 'openai-compatible';
  name: string;
  baseUrl: string;
  model: string;
  format: 'pcm' | 'wav' | 'mp3';
  /** In US dollars. */
  pricePer1kChars?: number;
}

/** The texts contain placeholders such as {{text}}. */
interface CustomSpeechTemplate {
  kind: 'template';
  name: string;
  url: string;
  method?: 'POST' | 'PUT';
  header: Record<string, string>;
  body: string;
  format: { kind: 'pcm'; rate: number } | { kind: 'wav' } | { kind: 'auto'; rate?: number };
  pricePer1kChars?: number;
}
