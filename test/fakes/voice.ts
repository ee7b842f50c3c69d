import { spoken } from './services/speech.ts';

const VOICE_RATE = 22_050;
const HEADER_BYTES = 44;

/**
 * Returns speed and pitch for the voice of one person. They differ a little for each number, as no person says
 * anything twice in the same way.
 */
function variation(index: number): { speed: number; pitch: number } {
  return { speed: 135 + ((index * 7) % 31), pitch: 42 + ((index * 5) % 17) };
}

/** Sentences right after one another as a WAV file, which begins with half a second of quiet. */
export function spokenInOneGo(texts: readonly string[], index = 0): Buffer {
  const files = texts.map((text) => spoken(text, variation(index)));
  const header = files[0]?.subarray(0, HEADER_BYTES) ?? Buffer.alloc(0);
  return Buffer.concat([
    header,
    Buffer.alloc(VOICE_RATE),
    ...files.map((file) => file.subarray(HEADER_BYTES)),
  ]);
}

/** Speech as the wake word's microphone hears it: 16 kHz with faint noise, and a second of quiet before and after. */
export function heardSpeech(text: string, index = 0): Float32Array {
  const wav = spoken(text, variation(index));
  const step = VOICE_RATE / 16_000;
  const size = Math.floor((wav.length - HEADER_BYTES) / 2 / step) - 1;
  const quiet = 16_000;
  const samples = new Float32Array(size + 2 * quiet);
  for (let i = 0; i < size; i++) {
    const position = Math.floor(i * step);
    const [from, to] = [0, 1].map((next) => wav.readInt16LE(HEADER_BYTES + 2 * (position + next)));
    const share = i * step - position;
    samples[quiet + i] = (0.5 * ((from ?? 0) * (1 - share) + (to ?? 0) * share)) / 32_768;
  }
  return samples.map((sample) => sample + 0.002 * (Math.random() - 0.5));
}
