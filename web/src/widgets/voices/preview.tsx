import type { VoiceSample } from '@norv/shared/api/voices';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useGreeting } from '../../client/selectors.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { PlayIcon } from '../../ui/icons.ts';
import { toastError } from '../toast-error.ts';

const SAMPLE_RATE = 24_000;

/** Plays a voice sample. Resolves as soon as it starts. */
async function playVoicePreview(sample: VoiceSample): Promise<void> {
  const { pcm } = await api.previewVoice(sample);
  const bytes = Uint8Array.from(atob(pcm), (character) => character.charCodeAt(0));
  const samples = new DataView(bytes.buffer);
  const audio = new AudioContext({ sampleRate: SAMPLE_RATE });
  const sound = audio.createBuffer(1, Math.max(1, bytes.length >> 1), SAMPLE_RATE);
  const wave = sound.getChannelData(0);
  for (let index = 0; index < bytes.length >> 1; index++) {
    wave[index] = samples.getInt16(index * 2, true) / 0x8000;
  }
  const player = audio.createBufferSource();
  player.buffer = sound;
  player.connect(audio.destination);
  player.onended = () => void audio.close();
  // Some browsers suspend the audio output, because the sample arrives some time after the click.
  await audio.resume();
  player.start();
}

export function VoicePreviewButton({ provider, voice, text }: Omit<VoiceSample, 'tempo'>) {
  /** The voice whose sample is being loaded. The button may show another voice by then. */
  const [loading, setLoading] = useState<string | null>(null);
  return (
    <IconButton
      label="Vorhören"
      size="sm"
      busy={loading === voice}
      onClick={async () => {
        setLoading(voice);
        await playVoicePreview({ provider, voice, text }).catch(toastError);
        setLoading((current) => (current === voice ? null : current));
      }}
    >
      <PlayIcon aria-hidden />
    </IconButton>
  );
}

/** Returns the text of a voice sample, such as "Hi Anna, ich bin Mia. Kümmert sich um Rechnungen." */
export function useSampleSentence(name: string, role: string): string {
  const greeting = useGreeting();
  const [firstSentence = ''] = role.split(/[.!?]/, 1);
  return `${greeting}, ich bin ${name}. ${firstSentence.trim()}.`;
}
