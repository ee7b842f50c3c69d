/*
 * Shows the agents' figures in the gallery, first flat ones in their colours, sizes and moods,
 * then the 3D one as it appears in a call. `Figures` maps constant lists to samples and holds no
 * state. `InCall` keeps the settings of the call in its own state and passes them to
 * `MascotStage`, or draws the flat figure when WebGL is not available. Both take their figures
 * from the same `agents` list.
 */
import { MASCOT_PALETTE, MASCOTS } from '@norv/shared/mascots/mascots';
import type { HeadState } from '@norv/shared/mascots/motion';
import { useState } from 'react';
import { anAgent } from '../../../test/fakes/records.ts';
import { AgentAvatar, type Mood } from '../../src/figures/agent-avatar.tsx';
import { AgentFigure, CeoFigure } from '../../src/figures/agent-figure.tsx';
import { ChatAvatar, ChatAvatarStack } from '../../src/figures/chat-avatar.tsx';
import { MascotStage } from '../../src/figures/mascot-stage.tsx';
import { NorvIcon } from '../../src/figures/norv-icon.tsx';
import { supportsWebGl } from '../../src/figures/webgl.ts';
import { Button } from '../../src/ui/controls/button.tsx';
import { cx } from '../../src/ui/cx.ts';
import { SegmentedChoice } from '../../src/widgets/forms/segmented-choice.tsx';
import { Sample, Samples } from '../sample.tsx';
import { lukas, researcher, roundChat } from '../samples/workforce.ts';

/**
 * The type rejects a word that is not a `Mood`, but it does not notice when a mood is left out, so
 * a new one has to be added here by hand.
 */
const MOODS: Mood[] = ['idle', 'thinking', 'answering', 'listening', 'waiting', 'working', 'blocked'];
/**
 * `as const` keeps the literal words that the `size` prop needs. The smallest size is drawn
 * without a status, because `size !== 'xs'` is false for it.
 */
const SIZES = ['xs', 'sm', 'md', 'default', 'lg', 'xl'] as const;
/**
 * Picked by position, so a new order of the palette changes the colour of this sample.
 */
const BLUE = MASCOT_PALETTE[2].hex;
/**
 * Built once when the module loads, so the records stay the same objects across renders. The id
 * comes from the mascot's id, which keeps the React keys of the grid distinct.
 */
const agents = MASCOTS.map(({ id, name, color }) => anAgent({ id: `agt_${id}`, mascot: id, name, color }));

export function Figures() {
  return (
    <>
      <Sample name="Alle Figuren" wide>
        <div className="grid grid-cols-3 gap-6 md:grid-cols-7">
          {agents.map((agent) => (
            <figure key={agent.id} className="text-center text-label text-text-3">
              <AgentFigure agent={agent} large disc={false} />
              <figcaption className="mt-1">{agent.name}</figcaption>
            </figure>
          ))}
        </div>
      </Sample>
      <Samples>
        <Sample name="In einer Farbe, mit 24 Punkten">
          {MASCOTS.map(({ id }) => (
            <AgentFigure key={id} mascot={id} color={BLUE} disc={false} className="w-6!" />
          ))}
        </Sample>
        <Sample name="Größen">
          {SIZES.map((size) => (
            <AgentAvatar key={size} agent={lukas} size={size} status={size !== 'xs'} />
          ))}
        </Sample>
        <Sample name="Ohne Agent">
          <AgentAvatar />
          <AgentAvatar norv />
          <NorvIcon />
          <span className="w-8">
            <CeoFigure thinking />
          </span>
        </Sample>
        <Sample name="Runden">
          <ChatAvatar chat={roundChat} />
          <ChatAvatarStack chat={roundChat} max={2} />
          <ChatAvatarStack chat={roundChat} size="default" />
        </Sample>
        <Sample name="Was sie gerade tun">
          {MOODS.map((mood) => (
            <span key={mood} className="grid justify-items-center gap-1 text-label text-text-3">
              <AgentAvatar agent={researcher} size="xl" status={false} mood={mood} />
              {mood}
            </span>
          ))}
        </Sample>
      </Samples>
      <InCall />
    </>
  );
}

/**
 * The order of the choices in the control below. The values double as labels, so the gallery shows
 * the exact words the code uses.
 */
const STATES: HeadState[] = ['idle', 'listening', 'thinking', 'speaking', 'working', 'waiting', 'done'];

/** Simulated sound levels that rise and fall like speech. */
function level() {
  // `performance.now()` counts milliseconds; the sines below reckon in seconds.
  const t = performance.now() / 1000;
  // Two sines of different speed, about 1.4 and 3.7 swings a second, keep the level from looking
  // regular. Their sum runs from -0.1 to 0.7, and `Math.max` cuts the part below zero to silence.
  // At t = 0 both sines are 0 and the output is 0.3.
  return { input: 0, output: Math.max(0, 0.3 + 0.25 * Math.sin(9 * t) + 0.15 * Math.sin(23 * t)) };
}

/** The 3D figure of a call. Hidden at first, because drawing it is slow without a graphics card. */
function InCall() {
  // Only counts up; the lookup of `agent` wraps it round.
  const [figure, setFigure] = useState(2);
  const [state, setState] = useState<HeadState>('speaking');
  // Hanging up takes the stage out of the tree instead of hiding it. The other settings live in
  // this component, so they survive and can also be changed before the next call.
  const [open, setOpen] = useState(false);
  const [compact, setCompact] = useState(false);
  const [paused, setPaused] = useState(false);
  // Begins with the WebGL check and also turns true when the stage calls `onFail`. Nothing sets it
  // back, so after a failure the flat figure stays for later calls too, until the component mounts
  // anew.
  const [failed, setFailed] = useState(!supportsWebGl());
  // A counter and not a flag, so that each click hands the stage a new value and two nods in a row
  // are two changes.
  const [nods, setNods] = useState(0);
  // With ten agents, 12 would give index 2. For an empty list the remainder is NaN and the lookup
  // undefined, and then `lukas` steps in.
  const agent = agents[figure % agents.length] ?? lukas;
  return (
    <Sample name="Im Gespräch" wide>
      <div className="mb-3 flex flex-wrap items-center gap-2">
        <Button size="sm" onClick={() => setOpen(!open)}>
          {open ? 'Auflegen' : 'Anrufen'}
        </Button>
        <Button size="sm" onClick={() => setFigure(figure + 1)}>
          Nächste Figur
        </Button>
        <Button size="sm" onClick={() => setNods(nods + 1)}>
          Nicken
        </Button>
        <Button size="sm" onClick={() => setCompact(!compact)}>
          {compact ? 'Groß' : 'Klein'}
        </Button>
        <Button size="sm" onClick={() => setPaused(!paused)}>
          {paused ? 'Weiter' : 'Anhalten'}
        </Button>
        <SegmentedChoice
          label="Zustand"
          size="sm"
          value={state}
          onChange={setState}
          options={STATES.map((value) => ({ value, label: value }))}
        />
      </div>
      {open && (
        <div data-stage className={cx('rounded-card bg-quiet', compact ? 'size-40' : 'h-96')}>
          {failed ? (
            <AgentFigure agent={agent} large disc={false} className="mx-auto block! h-full w-auto!" />
          ) : (
            <MascotStage
              agent={agent}
              state={state}
              level={level}
              nod={nods}
              paused={paused}
              compact={compact}
              onFail={() => setFailed(true)}
            />
          )}
        </div>
      )}
    </Sample>
  );
}
