import { type MascotId, mascotImageName, mascotLook, paletteColor } from '@norv/shared/mascots/mascots';
import type { Agent } from '@norv/shared/records/agent';
import { CEO_ID, isCeo } from '@norv/shared/team/people';
import type { CSSProperties } from 'react';
import { useAppStore } from '../client/store.ts';
import { cx } from '../ui/cx.ts';
import type { Mood } from './mood.ts';

export interface AgentFigureProps {
  /** The agent whose figure is shown. Without it, `mascot` and `color` determine the figure. */
  agent?: Pick<Agent, 'id' | 'name' | 'color' | 'mascot'> | undefined;
  mascot?: MascotId;
  color?: string | null;
  mood?: Mood;
  /** Shows a faint glow behind the figure in the dark theme. */
  disc?: boolean;
  /** Loads the large picture, for figures of more than about 100 pixels. */
  large?: boolean;
  className?: string | undefined;
  style?: CSSProperties | undefined;
}

/** An agent's figure as a picture, which fills the width of its container. */
export function AgentFigure({
  agent,
  mood = 'idle',
  disc = true,
  large = false,
  ...props
}: AgentFigureProps) {
  const look = agent ? mascotLook(agent) : { id: props.mascot ?? '01', color: paletteColor(props.color) };
  const style: CSSProperties & { '--mascot': string } = { '--mascot': look.color, ...props.style };
  return (
    <span
      title={agent?.name}
      data-mood={mood}
      data-large={large || undefined}
      className={cx('figure', disc && 'figure-disc', props.className)}
      style={style}
    >
      <img
        src={mascotImageUrl(look.id, look.color, large)}
        alt=""
        draggable={false}
        decoding="async"
        loading="lazy"
      />
    </span>
  );
}

/** The URL of a figure's picture. */
function mascotImageUrl(id: MascotId, color: string | null | undefined, large = false): string {
  return `/mascots/${mascotImageName(id, color, large)}`;
}

const UNKNOWN_CEO = { id: CEO_ID, color: '', name: 'CEO', mascot: null };

export interface CeoFigureProps {
  thinking?: boolean;
  disc?: boolean;
  className?: string;
}

/** The CEO's figure. Works before the agents are loaded. */
export function CeoFigure({ thinking = false, disc = false, className }: CeoFigureProps) {
  const ceo = useAppStore(({ app }) => app?.agents.find(({ id }) => isCeo(id))) ?? UNKNOWN_CEO;
  return <AgentFigure agent={ceo} mood={thinking ? 'thinking' : 'idle'} disc={disc} className={className} />;
}
