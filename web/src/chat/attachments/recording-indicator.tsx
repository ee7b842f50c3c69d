import { durationText } from '@norv/shared/format';
import { useScreenWakeLock } from '../../client/use-screen-wake-lock.ts';
import { StatusDot } from '../../ui/display/badge.tsx';
import { LEVELS } from './use-voice-recorder.ts';

/** Shows that a recording is running, with its duration and the latest audio levels. */
export function RecordingIndicator({ ms, level }: { ms: number; level: readonly number[] }) {
  // A phone that locks itself ends the recording.
  useScreenWakeLock();
  const bars = [...Array<number>(Math.max(0, LEVELS - level.length)).fill(0), ...level];
  // Round down: a recording that is refused as too short must never have shown "0:01".
  const time = durationText(ms - (ms % 1000));
  return (
    <div aria-live="polite" className="flex min-w-0 flex-1 items-center gap-3">
      <StatusDot tone="blocked" pulse />
      <span className="w-10 flex-none text-ui font-medium tabular-nums">{time}</span>
      <span aria-hidden className="flex h-8 min-w-0 flex-1 items-center justify-end gap-0.5 overflow-hidden">
        {bars.map((height, bar) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
            key={bar}
            style={{ height: `${Math.max(8, height * 100)}%` }}
            className="w-0.75 flex-none rounded-full bg-text-3"
          />
        ))}
      </span>
    </div>
  );
}
