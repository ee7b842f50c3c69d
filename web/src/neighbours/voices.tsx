import type { VoiceWish } from '@norv/shared/voice';

// Agents have no voices yet.

export interface ProposedVoiceProps {
  /** Of the proposed agent. */
  name: string;
  role: string;
  wish: VoiceWish | undefined;
  /** The person can still change the wish. */
  open: boolean;
  onWish: (wish: VoiceWish) => void;
}

/** The voice that would suit a proposed agent, to listen to and to change. */
export function ProposedVoice(_: ProposedVoiceProps): null {
  return null;
}
