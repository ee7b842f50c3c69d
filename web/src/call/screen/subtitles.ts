import type { TranscriptLine } from './call-state.ts';

/** The current state of the audio player. */
export interface Playback {
  turn: number;
  /** The text of the turn up to the word that is being spoken. */
  text: string;
  isAudible: boolean;
  /** The browser blocks sound until the person clicks or presses a key. */
  isBlocked: boolean;
}

export const SILENCE: Playback = { turn: -1, text: '', isAudible: false, isBlocked: false };

/**
 * The lines that are shown under the figure, the newest last. An agent's words appear as they are heard, and stay whole
 * once the turn is over. `hasPartial`: the person is speaking, and their words follow as a line of their own.
 */
export function subtitleLines(
  lines: readonly TranscriptLine[],
  playback: Playback,
  finishedTurns: ReadonlySet<number>,
  hasPartial: boolean,
): TranscriptLine[] {
  const shown = lines.map((line) => ({ ...line, text: shownText(line, playback, finishedTurns) }));
  return shown.filter(({ text }) => text).slice(hasPartial ? -1 : -2);
}

/** The part of a line that has been heard by now. */
export function shownText(
  line: TranscriptLine,
  playback: Playback,
  finishedTurns: ReadonlySet<number>,
): string {
  if (line.role === 'human') return line.text;
  const isCurrent = line.turn === playback.turn;
  // The daemon shortens the text of an interrupted answer a moment after the interruption.
  if (isCurrent && line.isInterrupted && !playback.isBlocked) return playback.text;
  const isFinished = line.isInterrupted || playback.isBlocked || finishedTurns.has(line.turn);
  if (isFinished && !(isCurrent && playback.isAudible)) return line.text;
  return isCurrent ? playback.text : '';
}
