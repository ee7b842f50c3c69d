/*
 * Shows a small panel with the measured delays, the voice in use and how the agent's process runs,
 * and lets the person switch between the two ways of talking. It holds no state: the values are
 * read from the call's progress on each render, and a choice goes straight to the call's
 * `chooseMode`.
 */
import type { CallMode } from '@norv/shared/call/protocol';
import type { ReactNode } from 'react';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import type { Call } from './use-call.ts';

const MODES: readonly { value: CallMode; label: string }[] = [
  { value: 'hands-free', label: 'Freisprechen' },
  { value: 'hold', label: 'Halten' },
];

/** Details of the call: its latency, the voice, and the choice of how the person talks. */
export function CallDetails({ call: { progress, mode, chooseMode } }: { call: Call }) {
  // `isWarm` has to be compared with null before it is tested for truth. Otherwise the time before
  // the daemon is ready would read as "pro Turn gestartet".
  const { latency, voice, isWarm } = progress;
  return (
    <section
      aria-label="Details"
      className="absolute top-full right-3 z-10 mt-1 grid w-72 max-w-[calc(100%-1.5rem)] gap-3 rounded-card border border-(--call-line) bg-(--call-panel) p-4 text-ui shadow-high"
    >
      <dl className="grid gap-1.5">
        <LatencyRow label="Abschrift" ms={latency.stt} />
        <LatencyRow label="Erstes Token" ms={latency.token} />
        <LatencyRow label="Erster Ton" ms={latency.firstAudio} />
        <Row label="Stimme">{voice ? `${voice.provider} · ${voice.voice}` : 'Browserstimme'}</Row>
        <Row label="Agent">
          {isWarm === null ? '…' : isWarm ? 'warm (ein Prozess)' : 'pro Turn gestartet'}
        </Row>
      </dl>
      <SegmentedChoice label="Sprechen" value={mode} options={MODES} onChange={chooseMode} />
    </section>
  );
}

function LatencyRow({ label, ms }: { label: string; ms: number | null }) {
  // The explicit null check keeps a measured 0 visible as "0.00 s" instead of a dash. 1234 ms is
  // shown as "1.23 s".
  return <Row label={label}>{ms === null ? '—' : `${(ms / 1000).toFixed(2)} s`}</Row>;
}

function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex justify-between gap-3">
      <dt className="text-(--call-muted)">{label}</dt>
      <dd className="min-w-0 text-right wrap-anywhere tabular-nums">{children}</dd>
    </div>
  );
}
