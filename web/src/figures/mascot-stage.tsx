import { mascotLook } from '@norv/shared/mascots/mascots';
import type { HeadState } from '@norv/shared/mascots/motion';
import type { Agent } from '@norv/shared/records/agent';
import { useEffect, useRef } from 'react';
import { cx } from '../ui/cx.ts';
import type { Stage, StageInput } from './stage/stage.ts';
import { supportsWebGl } from './webgl.ts';

export interface MascotStageProps {
  agent: Pick<Agent, 'id' | 'color' | 'mascot'>;
  /** The state of the call, which determines the figure's animation. */
  state: HeadState;
  /** Returns the current audio levels, 0 to 1. The figure's mouth follows `output`. */
  level: () => { input: number; output: number };
  /** Each increase makes the figure nod once. */
  nod?: number;
  /** Moves the camera close to the figure, for small panels. */
  compact?: boolean;
  /** Keeps the last picture without rendering new frames. */
  paused?: boolean;
  /** Each change, except to 0, repeats the animation with which the figure comes in. */
  playKey?: number;
  /** Called when the figure can't be shown in 3D. Show an `AgentFigure` instead. */
  onFail?: () => void;
  className?: string;
}

/**
 * An agent's figure in 3D, which fills its parent. It stays empty without WebGL, so check `supportsWebGl` first. The
 * 3D code is loaded when the first stage opens.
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
