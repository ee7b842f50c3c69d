/*
 * Animates the bars by writing their heights straight to the DOM in each animation frame, so that
 * a changing level needs no React render.
 */
import { useEffect, useRef } from 'react';
import type { Levels } from '../screen/use-playback.ts';

const BARS = [0, 1, 2, 3, 4];

/** A level meter of five bars, which shows the louder of the two voices. */
export function QuickCallLevelBars({ readLevels }: { readLevels: () => Levels }) {
  const root = useRef<HTMLSpanElement>(null);

  useEffect(() => {
    let frame = requestAnimationFrame(draw);
    function draw(time: number): void {
      // Requested before drawing, so `frame` holds the pending request and the cleanup can cancel
      // it.
      frame = requestAnimationFrame(draw);
      const { input, output } = readLevels();
      for (const [index, bar] of [...(root.current?.children ?? [])].entries()) {
        // The wave runs from 0.1 to 1, shifted per bar. A level of 0.5 at its peak gives 3 + 13 *
        // 0.5 = 9.5px.
        const wave = 0.55 + 0.45 * Math.sin((11 * time) / 1000 + 1.7 * index);
        const height = 3 + 13 * Math.max(0, Math.max(input, output) * wave);
        (bar as HTMLElement).style.height = `${height.toFixed(1)}px`;
      }
    }
    return () => cancelAnimationFrame(frame);
  }, [readLevels]);

  return (
    <span ref={root} aria-hidden className="flex h-4 flex-none items-center gap-0.5 text-text-3">
      {BARS.map((bar) => (
        <span key={bar} className="h-[3px] w-[3px] rounded-full bg-current" />
      ))}
    </span>
  );
}
