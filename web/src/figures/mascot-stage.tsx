import type { HeadState } from '@norv/shared/mascot-motion';
import { mascotLook } from '@norv/shared/mascots';
import type { Agent } from '@norv/shared/records/agent';
import { useEffect, useRef } from 'react';
import { cx } from '../ui/cx.ts';
import type { Stage, StageInput } from './stage/stage.ts';
import { supportsWebGl } from './webgl.ts';

export interface MascotStageProps {
  agent: Pick<Agent, 'id' | 'color' | 'mascot'>;
  /** The state of the call, which the figure acts out. */
  state: HeadState;
  /** The audio levels of this moment, 0 to 1; the figure talks with `output`. */
  level: () => { input: number; output: number };
  /** Counts nods: each increase is one. */
  nod?: number;
  /** Close up, for a small panel. */
  compact?: boolean;
  /** Keeps the last picture and costs nothing. */
  paused?: boolean;
  /** Counts entrances: the figure comes in again with each change but the one to 0. */
  playKey?: number;
  /** The figure can't be shown in 3D; put an `AgentFigure` in its place. */
  onFail?: () => void;
  className?: string;
}

/**
 * An agent in 3D, filling its parent. Without WebGL it stays empty: ask `supportsWebGl` first. All that draws is loaded
 * when the first stage opens.
 */
export function MascotStage({ agent, nod = 0, compact = false, playKey = 0, ...props }: MascotStageProps) {
  const { state, level, paused = false, onFail } = props;
  const container = useRef<HTMLDivElement>(null);
  const stage = useRef<Stage | undefined>(undefined);
  const input = useRef<StageInput>({ state, level, paused, onFail, nodAt: -10, introAt: 0 });
  const seen = useRef({ nod, playKey });
  const { id, color } = mascotLook(agent);

  useEffect(() => {
    Object.assign(input.current, { state, level, onFail });
  }, [state, level, onFail]);

  useEffect(() => {
    input.current.paused = paused;
    if (!paused) stage.current?.resume();
  }, [paused]);

  useEffect(() => {
    const element = container.current;
    if (!element || !supportsWebGl()) return;
    let closed = false;
    import('./stage/stage.ts')
      .then(({ Stage }) => {
        if (!closed) stage.current = new Stage(element, { id, color }, compact, input.current);
      })
      .catch(() => {
        if (!closed) input.current.onFail?.();
      });
    return () => {
      closed = true;
      stage.current?.close();
      stage.current = undefined;
    };
  }, [id, color, compact]);

  useEffect(() => {
    const now = performance.now() / 1000;
    if (nod > seen.current.nod) input.current.nodAt = now;
    if (playKey !== seen.current.playKey && playKey !== 0) input.current.introAt = now;
    seen.current = { nod, playKey };
  }, [nod, playKey]);

  return <div ref={container} aria-hidden="true" className={cx('size-full', props.className)} />;
}
