/** Rate of all sound that travels between the page and the daemon. */
export const CALL_PCM_RATE = 24_000;

/** Converts samples from -1 to 1 at any rate to 16-bit PCM at `CALL_PCM_RATE`. */
export function toPcm24k(samples: Float32Array, rate: number): Int16Array<ArrayBuffer> {
  const step = rate / CALL_PCM_RATE;
  const pcm = new Int16Array(Math.floor(samples.length / step));
  const last = samples.length - 1;
  for (let i = 0; i < pcm.length; i++) {
    const position = i * step;
    const before = Math.floor(position);
    const from = samples[before] ?? 0;
    const to = samples[Math.min(last, before + 1)] ?? 0;
    const value = Math.max(-1, Math.min(1, from + (to - from) * (position - before)));
    pcm[i] = value * (value < 0 ? 32_768 : 32_767);
  }
  return pcm;
}

/** The root mean square, which is 0 for silence and 1 for the loudest possible sound. */
export function rootMeanSquare(samples: Float32Array): number {
  let sum = 0;
  for (const sample of samples) sum += sample * sample;
  return samples.length > 0 ? Math.sqrt(sum / samples.length) : 0;
}
