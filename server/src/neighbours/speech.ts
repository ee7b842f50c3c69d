import type { SpeechStatus } from '@norv/shared/records/state';
import { missing } from './missing.ts';

/** Turns speech into text. */
export interface Speech {
  status(): SpeechStatus;
  /** Null removes it. */
  setKey(key: string | null): void;
  /** The key in use. */
  openAiKey(): string | null;
}

export const noSpeech = (): Speech => ({
  status: () => ({ ready: false, source: null, model: 'gpt-4o-transcribe' }),
  setKey: () => missing('Abschriften'),
  openAiKey: () => null,
});
