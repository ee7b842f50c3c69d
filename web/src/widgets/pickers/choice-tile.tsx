import type { ReactNode } from 'react';

export interface ChoiceTileProps {
  isActive: boolean;
  disabled?: boolean;
  onClick: () => void;
  icon: ReactNode;
  title: ReactNode;
  /** What choosing it means, in one line. */
  children: ReactNode;
}

/** One of a few ways to go on, as a tile. */
export function ChoiceTile(_: ChoiceTileProps): null {
  return null;
}
