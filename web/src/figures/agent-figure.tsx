import { type MascotId, mascotImageName, mascotLook, paletteColor } from '@norv/shared/mascots';
import { CEO_ID, isCeo } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import type { CSSProperties } from 'react';
import { useAppStore } from '../client/store.ts';
import { cx } from '../ui/cx.ts';
import type { Mood } from './mood.ts';

export interface AgentFigureProps {
  /** Whose figure; without one, `mascot` and `color` say which. */
  agent?: Pick<Agent, 'id' | 'name' | 'color' | 'mascot'> | undefined;
  mascot?: MascotId;
  color?: string | null;
  mood?: Mood;
  /** A faint glow behind it, which lifts it off its ground. */
  disc?: boolean;
  /** For figures of more than some 100 pixels. */
  large?: boolean;
  className?: string | undefined;
  style?: CSSProperties | undefined;
}

/** An agent as a picture. It fills the width that its place gives it. */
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

/** Address of a figure's picture. */
export function mascotImageUrl(id: MascotId, color: string | null | undefined, large = false): string {
  return `/mascots/${mascotImageName(id, color, large)}`;
}

const UNKNOWN_CEO = { id: CEO_ID, color: '', name: 'CEO', mascot: null };

export interface CeoFigureProps {
  thinking?: boolean;
  disc?: boolean;
  className?: string;
}

/** The CEO's figure, also while the agents aren't loaded yet. */
export function CeoFigure({ thinking = false, disc = false, className }: CeoFigureProps) {
  const ceo = useAppStore(({ app }) => app?.agents.find(({ id }) => isCeo(id))) ?? UNKNOWN_CEO;
  return <AgentFigure agent={ceo} mood={thinking ? 'thinking' : 'idle'} disc={disc} className={className} />;
}
