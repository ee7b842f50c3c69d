/*
 * Turns voice data into German wording and plays voice samples. A press of the button fetches a
 * sample as base64 text, decodes it to 16-bit numbers and plays them through an audio context of
 * its own, which is closed when the sound ends. Failures along this path end as a toast.
 */
import {
  CHARACTERS,
  LANGUAGE_NAMES,
  type VoiceAge,
  type VoiceCharacter,
  type VoiceGender,
} from '@norv/shared/voice';
import { useState } from 'react';
import { api } from '../client/api/index.ts';
import { IconButton } from '../ui/button.tsx';
import { PlayIcon } from '../ui/icons.ts';
import { toastError } from './toast-error.ts';

export const VOICE_GENDER_LABELS: Record<VoiceGender, string> = {
  female: 'Frau',
  male: 'Mann',
  neutral: 'Neutral',
};

export const VOICE_AGE_LABELS: Record<VoiceAge, string> = { young: 'jung', middle: 'mittel', mature: 'reif' };

/** The traits offered for a voice wish. */
export const VOICE_TRAITS: readonly VoiceCharacter[] = CHARACTERS;

/** "sv" gives "Schwedisch". */
export function languageName(code: string): string {
  // Without the own-property check, "constructor" would return a function inherited from
  // `Object.prototype` instead of the code.
  return Object.hasOwn(LANGUAGE_NAMES, code) ? (LANGUAGE_NAMES[code] ?? code) : code;
}

/** "DE/EN", or "mehrsprachig"; nothing when the voice names no language. */
export function voiceLanguagesText(codes?: readonly string[] | null): string | undefined {
  if (!codes?.length) return undefined;
  // One such entry outweighs all others: "de" with "multilingual" gives "mehrsprachig", not a
  // list.
  if (codes.includes('multilingual')) return 'mehrsprachig';
  return codes.map((code) => code.toUpperCase()).join('/');
}

export interface VoiceSample {
  provider: string;
  voice: string;
  text?: string;
}

const SAMPLE_RATE = 24_000;

/** Plays a sample once. Done as soon as it can be heard. */
export async function playVoicePreview(sample: VoiceSample): Promise<void> {
  const { pcm } = await api.previewVoice(sample);
  const bytes = Uint8Array.from(atob(pcm), (character) => character.charCodeAt(0));
  const samples = new DataView(bytes.buffer);
  const audio = new AudioContext({ sampleRate: SAMPLE_RATE });
  // An audio buffer can't have zero frames, so an empty sample becomes one silent frame. Two bytes
  // make a frame, so 5 bytes give 2 frames and the odd byte is dropped.
  const sound = audio.createBuffer(1, Math.max(1, bytes.length >> 1), SAMPLE_RATE);
  const wave = sound.getChannelData(0);
  for (let index = 0; index < bytes.length >> 1; index++) {
    // Scales little-endian signed 16-bit values to the range of Web Audio: -32768 becomes -1 and
    // 16384 becomes 0.5.
    wave[index] = samples.getInt16(index * 2, true) / 0x8000;
  }
  const player = audio.createBufferSource();
  player.buffer = sound;
  player.connect(audio.destination);
  player.onended = () => void audio.close();
  // The sample came later than the click: some browsers then start the output silent.
  await audio.resume();
  player.start();
}

export function VoicePreviewButton({ provider, voice, text }: VoiceSample) {
  const [busy, setBusy] = useState(false);
  return (
    <IconButton
      label="Vorhören"
      size="sm"
      busy={busy}
      onClick={async () => {
        setBusy(true);
        // The failure is caught here, so the button stops being busy in that case too.
        await playVoicePreview({ provider, voice, text }).catch(toastError);
        setBusy(false);
      }}
    >
      <PlayIcon aria-hidden />
    </IconButton>
  );
}
