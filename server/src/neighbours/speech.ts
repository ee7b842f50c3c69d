import type { SpeechStatus } from '@norv/shared/records/state';
import { missing } from './missing.ts';

/** Turns speech into text. */
export interface Speech {
  status(): SpeechStatus;
  /** Null removes it. */
  setKey(key: string | null): void;
  /** What is said in a voice memo. Never fails. */
  transcript(data: Uint8Array, name: string, mime: string, language?: string): Promise<Transcript>;
}

export type Transcript =
  | { status: 'ok'; text: string }
  /** "missing": no key is there. */
  | { status: 'missing' | 'error'; hint: string };

/** The largest voice memo that can be transcribed. */
export const VOICE_MEMO_MAX = 25 * 1024 * 1024;

export const noSpeech = (): Speech => ({
  status: () => ({ ready: false, source: null, model: 'gpt-4o-transcribe', unavailable: true }),
  setKey: () => missing('Abschriften'),
  transcript: async () => ({ status: 'error', hint: 'Abschriften gibt es in diesem norvd noch nicht' }),
});
