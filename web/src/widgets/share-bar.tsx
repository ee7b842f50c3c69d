import { Progress } from '../ui/progress.tsx';

export interface ShareBarProps {
  /** The spent part of a limit, from 0 to 1. */
  share: number;
  label: string;
  className?: string;
}

/** How much of a limit is used up. The colour warns from 80 % on. */
export function ShareBar({ share, label, className }: ShareBarProps) {
  return <Progress value={share} label={label} tone={toneOf(share)} className={className} />;
}

function toneOf(share: number): 'strong' | 'waiting' | 'blocked' {
  if (share >= 1) return 'blocked';
  return share >= 0.8 ? 'waiting' : 'strong';
}
