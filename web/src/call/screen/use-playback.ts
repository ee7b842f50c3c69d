import { type RefObject, useEffect, useRef, useState } from 'react';
import type { CallClient } from '../pipeline/client.ts';
import { type Playback, SILENCE } from './subtitles.ts';

export interface Levels {
  input: number;
  output: number;
}

/**
 * Reads the state of the call's sound in each animation frame. The levels are written to the style properties
 * `--level-in` and `--level-out` of `stage` and to a record for the figure. The component renders only when the
 * playback has changed.
 */
export function usePlayback(
  client: CallClient | null,
  stage: RefObject<HTMLElement | null>,
): { playback: Playback; readLevels: () => Levels } {
  const [playback, setPlayback] = useState(SILENCE);
  const levels = useRef<Levels>({ input: 0, output: 0 });
  const [readLevels] = useState(() => () => levels.current);

  useEffect(() => {
    if (!client) return;
    const { player } = client;
    const follow = () => {
      frame = requestAnimationFrame(follow);
      const now = levels.current;
      now.input = client.levelIn;
      now.output = client.levelOut;
      stage.current?.style.setProperty('--level-in', now.input.toFixed(3));
      stage.current?.style.setProperty('--level-out', now.output.toFixed(3));
      const next: Playback = {
        turn: player.turnNr,
        text: player.heard({ subtitle: true }),
        isAudible: player.isPlaying(),
        isBlocked: player.blocked,
      };
      setPlayback((before) => (isSame(before, next) ? before : next));
    };
    let frame = requestAnimationFrame(follow);
    return () => {
      cancelAnimationFrame(frame);
      levels.current = { input: 0, output: 0 };
      setPlayback(SILENCE);
    };
  }, [client, stage]);

  return { playback, readLevels };
}

function isSame(a: Playback, b: Playback): boolean {
  return a.turn === b.turn && a.text === b.text && a.isAudible === b.isAudible && a.isBlocked === b.isBlocked;
}
