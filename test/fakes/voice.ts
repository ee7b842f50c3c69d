import { spoken } from './speech.ts';

/** The voice of one person, who never says anything twice in the same way: a speed and a pitch for each number. */
export function variation(index: number): { speed: number; pitch: number } {
  return { speed: 135 + ((index * 7) % 31), pitch: 42 + ((index * 5) % 17) };
}

/** Speech as the wake word's microphone hears it: 16 kHz with faint noise, and a second of quiet before and after. */
export function heardSpeech(text: string, index = 0): Float32Array {
  const wav = spoken(text, variation(index));
  const header = 44;
  const step = 22_050 / 16_000;
  const size = Math.floor((wav.length - header) / 2 / step) - 1;
  const quiet = 16_000;
  const samples = new Float32Array(size + 2 * quiet);
  for (let i = 0; i < size; i++) {
    const position = Math.floor(i * step);
    const [from, to] = [0, 1].map((next) => wav.readInt16LE(header + 2 * (position + next)));
    const share = i * step - position;
    samples[quiet + i] = (0.5 * ((from ?? 0) * (1 - share) + (to ?? 0) * share)) / 32_768;
  }
  return samples.map((sample) => sample + 0.002 * (Math.random() - 0.5));
}
