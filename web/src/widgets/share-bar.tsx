import { Progress } from '../ui/display/progress.tsx';

export interface ShareBarProps {
  /** The used share of a limit, from 0 to 1. */
  share: number;
  label: string;
  className?: string;
}

/** Shows how much of a limit is used. The colour changes to a warning at 80 %. */
export function ShareBar({ share, label, className }: ShareBarProps) {
  return <Progress value={share} label={label} tone={toneOf(share)} className={className} />;
}

function toneOf(share: number): 'strong' | 'waiting' | 'blocked' {
  if (share >= 1) return 'blocked';
  return share >= 0.8 ? 'waiting' : 'strong';
}
