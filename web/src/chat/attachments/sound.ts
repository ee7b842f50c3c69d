/**
 * Heights of a memo's waveform bars in percent. They are derived from the id, so the same memo always looks the same.
 */
export function waveformBars(id: string, count = 36): number[] {
  let hash = 2166136261;
  for (let index = 0; index < id.length; index++) hash = Math.imul(hash ^ id.charCodeAt(index), 16777619);
  return Array.from({ length: count }, (_, bar) => {
    hash = Math.imul(hash ^ (hash >>> 13), 1274126177);
    const chance = ((hash >>> 0) % 1000) / 1000;
    return Math.round(28 + chance * 60 * Math.sin((Math.PI * (bar + 1)) / (count + 1)) + 12 * chance);
  });
}
