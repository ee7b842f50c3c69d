/*
 * Shows the agent's figure with a line of text about what it is doing. The figure is a 3D scene
 * while WebGL is supported and the scene hasn't failed, and otherwise a picture inside a ring.
 * Both follow the same state, which is also translated into the text. The volume takes another
 * path: the scene gets a function to read it, and the ring uses inherited CSS variables, so
 * neither needs a render for a change of volume.
 */
import type { CallState } from '@norv/shared/call/protocol';
import type { Agent } from '@norv/shared/records/agent';
import { useCallback, useState } from 'react';
import { AgentFigure } from '../../figures/agent-figure.tsx';
import { MascotStage } from '../../figures/mascot-stage.tsx';
import type { Mood } from '../../figures/mood.ts';
import { supportsWebGl } from '../../figures/webgl.ts';
import { cx } from '../../ui/cx.ts';
import type { Levels } from './use-playback.ts';

/**
 * The `Record` type makes the compiler demand an entry for each state, here and in the mood table,
 * so a new state can't be left without a text.
 */
const CALL_STATE_LABELS: Record<CallState, string> = {
  connecting: 'verbindet …',
  idle: 'hört zu',
  listening: 'hört zu',
  thinking: 'denkt nach',
  speaking: 'spricht',
  working: 'arbeitet',
  waiting: 'wartet auf dein Okay',
  done: 'fertig',
  interrupted: 'unterbrochen',
};

/**
 * Used for the picture alone, because the 3D scene receives the state itself. Some states share a
 * mood: `connecting`, `idle` and `done` all look idle.
 */
const CALL_STATE_MOOD: Record<CallState, Mood> = {
  connecting: 'idle',
  idle: 'idle',
  listening: 'listening',
  thinking: 'thinking',
  speaking: 'answering',
  working: 'working',
  waiting: 'waiting',
  done: 'idle',
  interrupted: 'blocked',
};

export interface CallStageProps {
  agent: Agent;
  state: CallState;
  detail: string | undefined;
  nods: number;
  readLevels: () => Levels;
  /** Why the agent can't hear the person, or undefined if it can. */
  deafness: string | undefined;
}

/** The agent's figure, in 3D if the browser supports it, and its current activity as text. */
export function CallStage({ agent, state, detail, nods, readLevels, deafness }: CallStageProps) {
  // Never set back to false, so after one failure the picture stays until the component mounts
  // again.
  const [hasFailed, setHasFailed] = useState(false);
  // Keeps the same identity over renders, so that the 3D stage doesn't get a new `onFail` prop
  // each time.
  const fail = useCallback(() => setHasFailed(true), []);
  // Just in these two states would the label claim that the agent is listening, so only there does
  // "hört dich nicht" replace it. The reason below the label appears in every state.
  const isListening = state === 'idle' || state === 'listening';
  // The detail can outlast its state: the parent passes `speaking` while a voice is audible, even
  // if the progress still says `working`. It is therefore shown for two states only, for example
  // as "arbeitet · " and the detail.
  const hasDetail = detail && (state === 'working' || state === 'done');
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col items-center">
      <div className="@container-[size] grid min-h-0 w-full flex-1 place-items-center">
        {supportsWebGl() && !hasFailed ? (
          <MascotStage agent={agent} state={state} nod={nods} level={readLevels} onFail={fail} />
        ) : (
          <RoundFigure agent={agent} state={state} />
        )}
      </div>
      <p className="flex max-w-full items-center gap-2 px-4 py-2 text-head text-(--call-muted)">
        <span className="truncate">
          {deafness && isListening ? 'hört dich nicht' : CALL_STATE_LABELS[state]}
          {hasDetail && ` · ${detail}`}
        </span>
        {state === 'thinking' && <ThinkingDots />}
      </p>
      {deafness && <p className="max-w-md px-4 pb-2 text-center text-ui text-pretty">{deafness}</p>}
    </div>
  );
}

/** The figure as a picture, in a ring that grows with the volume of the voices. */
function RoundFigure({ agent, state }: Pick<CallStageProps, 'agent' | 'state'>) {
  // The ring scales from 1.08 in silence, where both variables fall back to 0. An input level of
  // 0.4 alone gives 1.08 + 0.2 = 1.28; the output level counts half as much. The `cqmin` size
  // depends on the size container in `CallStage`.
  return (
    <div className="relative grid size-[min(20rem,62cqmin)] place-items-center">
      <span
        aria-hidden
        className={cx(
          'absolute inset-0 rounded-full border-2 transition-[scale] duration-80 ease-linear',
          state === 'waiting' && 'animate-pulse border-(--call-amber)',
          state === 'done' && 'border-(--call-green)',
          state !== 'waiting' && state !== 'done' && 'border-(--call-line)',
        )}
        style={{ scale: 'calc(1.08 + var(--level-in, 0) * 0.5 + var(--level-out, 0) * 0.25)' }}
      />
      <AgentFigure
        agent={agent}
        large
        disc={false}
        mood={CALL_STATE_MOOD[state]}
        className={cx(
          'transition-transform duration-250',
          state === 'listening' && 'translate-y-1 scale-103 -rotate-4',
          state === 'interrupted' && 'scale-96',
        )}
      />
    </div>
  );
}

function ThinkingDots() {
  // Each dot starts 120 ms after the one before, which makes a wave. The dots are hidden from
  // screen readers, as the label already says the same.
  return (
    <span aria-hidden className="flex gap-1">
      {[0, 120, 240].map((delay) => (
        <span
          key={delay}
          className="size-1.5 animate-bounce rounded-full bg-current"
          style={{ animationDelay: `${delay}ms` }}
        />
      ))}
    </span>
  );
}
