/*
 * Draws a recording's time and level between a button that discards it and one that finishes it.
 * It keeps no state: the values and both actions come from the caller's voice memo, and the text
 * is only displayed, cut to one line.
 */
import { IconButton } from '../../ui/controls/button.tsx';
import { ArrowUpIcon, Trash2Icon } from '../../ui/icons.ts';
import { RecordingIndicator } from '../attachments/recording-indicator.tsx';
import type { VoiceMemo } from './use-voice-memo.ts';

/** Replaces the text field while a voice memo is being recorded. */
export function RecordingBar({ voice, text }: { voice: VoiceMemo; text: string }) {
  const { recorder, discard, finish } = voice;
  // The finish button takes the focus on mounting, so Enter or Space ends the recording without a
  // click.
  return (
    <div className="flex items-center gap-2 p-2.5">
      <IconButton label="Aufnahme verwerfen" tooltip="Verwerfen" onClick={discard}>
        <Trash2Icon aria-hidden />
      </IconButton>
      <div className="grid min-w-0 flex-1 gap-1">
        <RecordingIndicator ms={recorder.ms} level={recorder.level} />
        <p className="truncate text-label text-text-3">{text}</p>
      </div>
      <IconButton
        label="Sprachmemo senden"
        tooltip="Senden"
        variant="primary"
        autoFocus
        className="rounded-full"
        onClick={() => void finish()}
      >
        <ArrowUpIcon aria-hidden />
      </IconButton>
    </div>
  );
}
