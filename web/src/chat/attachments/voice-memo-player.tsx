/*
 * Plays one voice memo through a hidden audio element, which holds the real playback state.
 * Buttons, clicks and arrow keys change the element, and its events write `playing`, `position`
 * and `duration` back for rendering. Times are in seconds here, while attachments and
 * `durationText` use milliseconds. Below the controls stands the transcript, or a notice about why
 * there is none.
 */
import { durationText } from '@norv/shared/format';
import type { Attachment } from '@norv/shared/records/message';
import { type KeyboardEvent, type MouseEvent, useMemo, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { CircleAlertIcon, PauseIcon, PlayIcon } from '../../ui/icons.ts';
import { waveformBars } from './sound.ts';

/** Seconds by which an arrow key moves the playback. */
const STEP = 5;

/** A player for a voice memo, with its transcript. */
export function VoiceMemoPlayer({ attachment }: { attachment: Attachment }) {
  const audio = useRef<HTMLAudioElement>(null);
  const [playing, setPlaying] = useState(false);
  const [position, setPosition] = useState(0);
  // The stored duration fills in until the metadata arrives, and stays if the element reports an
  // infinite one. If it is missing, this starts at 0, which keeps `seek` from doing anything.
  const [duration, setDuration] = useState((attachment.durationMs ?? 0) / 1000);
  const bars = useMemo(() => waveformBars(attachment.id), [attachment.id]);
  // Guards against dividing by zero and against a position beyond a stored duration that is
  // slightly too short. At 3 of 12 seconds this is 0.25, so bars 0 to 8 of 36 are dark.
  const progress = duration > 0 ? Math.min(1, position / duration) : 0;

  // Leaves `playing` alone: the element's play and pause events set it, so the icon also follows
  // changes that don't come from this button.
  function toggle(): void {
    // The browser may refuse to play. The button then keeps showing "play".
    if (audio.current?.paused) audio.current.play().catch(() => {});
    else audio.current?.pause();
  }

  function seek(seconds: number): void {
    if (!audio.current || duration <= 0) return;
    // Callers may pass values outside the recording, so they are clamped here.
    audio.current.currentTime = Math.min(duration, Math.max(0, seconds));
    // Moves the bars at once instead of with the element's next time update.
    setPosition(audio.current.currentTime);
  }

  function seekByPointer({ clientX, currentTarget }: MouseEvent): void {
    // `currentTarget` is the whole slider, whereas `target` could be a single bar. A click 60
    // pixels into a width of 240 seeks to a quarter of the duration.
    const { left, width } = currentTarget.getBoundingClientRect();
    seek(((clientX - left) / width) * duration);
  }

  function seekByKey(event: KeyboardEvent): void {
    const step = { ArrowLeft: -STEP, ArrowDown: -STEP, ArrowRight: STEP, ArrowUp: STEP }[event.key];
    if (step === undefined) return;
    // Arrow keys would otherwise scroll the page as well. Other keys have returned above and keep
    // their normal effect.
    event.preventDefault();
    // At 3 seconds the left arrow asks for -2, which `seek` turns into 0.
    seek(position + step);
  }

  return (
    <figure className="w-full max-w-80 rounded-bubble border border-line bg-raised px-3 py-2.5">
      {/* biome-ignore lint/a11y/useMediaCaption: what was said stands below */}
      <audio
        ref={audio}
        src={api.attachmentUrl(attachment.id)}
        preload="metadata"
        onLoadedMetadata={({ currentTarget }) => {
          // Recordings without a duration in their header report an infinite one.
          if (Number.isFinite(currentTarget.duration)) setDuration(currentTarget.duration);
        }}
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
        onTimeUpdate={({ currentTarget }) => setPosition(currentTarget.currentTime)}
        onEnded={({ currentTarget }) => {
          // Rewinds so that the next play starts from the beginning. With the position at 0 and
          // playback stopped, the label shows the full duration again.
          currentTarget.currentTime = 0;
          setPlaying(false);
          setPosition(0);
        }}
      />
      <div className="flex items-center gap-3">
        <button
          type="button"
          aria-label={playing ? 'Pause' : 'Abspielen'}
          onClick={toggle}
          className="relative grid size-9 flex-none place-items-center rounded-full bg-strong text-on-strong after:absolute after:-inset-1"
        >
          {playing ? (
            <PauseIcon aria-hidden className="fill-current" />
          ) : (
            <PlayIcon aria-hidden className="ml-0.5 fill-current" />
          )}
        </button>
        <div
          role="slider"
          tabIndex={0}
          aria-label="Position"
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={Math.round(progress * 100)}
          aria-valuetext={durationText(position * 1000)}
          onClick={seekByPointer}
          onKeyDown={seekByKey}
          className="flex h-8 min-w-0 flex-1 cursor-pointer items-center gap-0.5 rounded-small"
        >
          {bars.map((height, bar) => (
            <span
              // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
              key={bar}
              style={{ height: `${height}%` }}
              className={`min-w-px flex-1 rounded-full ${bar / bars.length < progress ? 'bg-text' : 'bg-line-strong'}`}
            />
          ))}
        </div>
        <span className="w-9 flex-none text-right text-label text-text-3 tabular-nums">
          {durationText((playing || position > 0 ? position : duration) * 1000)}
        </span>
      </div>
      <Transcript attachment={attachment} />
    </figure>
  );
}

function Transcript({ attachment }: { attachment: Attachment }) {
  const { transcript, transcriptStatus, transcriptHint } = attachment;
  // An empty transcript is treated like none and gets the notice below.
  if (transcript) {
    return (
      <figcaption className="mt-2 text-head wrap-anywhere whitespace-pre-wrap text-text-2">
        {transcript}
      </figcaption>
    );
  }
  // Without text, `missing` stands for a key that isn't set up. Every other status reads as a
  // failure, with the hint appended if there is one.
  return (
    <figcaption className="mt-2 flex items-start gap-1.5 text-label text-text-3">
      <CircleAlertIcon aria-hidden className="mt-px size-3.5 flex-none" />
      {transcriptStatus === 'missing'
        ? 'Ohne Abschrift — kein OpenAI-Key hinterlegt.'
        : `Abschrift fehlgeschlagen${transcriptHint ? `: ${transcriptHint}` : ''}`}
    </figcaption>
  );
}
