/** Plays two soft tones when the person can begin to speak. */
export function playReadyChime(): void {
  try {
    const context = new AudioContext();
    const now = context.currentTime;
    const gain = context.createGain();
    gain.gain.setValueAtTime(0.0001, now);
    gain.gain.exponentialRampToValueAtTime(0.07, now + 0.02);
    gain.gain.exponentialRampToValueAtTime(0.0001, now + 0.32);
    gain.connect(context.destination);
    for (const [frequency, delay] of [
      [660, 0],
      [880, 0.09],
    ] as const) {
      const tone = context.createOscillator();
      tone.frequency.value = frequency;
      tone.connect(gain);
      tone.start(now + delay);
      tone.stop(now + 0.34);
    }
    setTimeout(() => void context.close().catch(() => {}), 600);
  } catch {
    // Ignored: the panel also shows that the call is ready.
  }
}
