import type { VoiceCandidate, VoiceWish } from '@norv/shared/voice';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useSampleSentence, VoicePreviewButton } from './preview.tsx';
import { VoiceWishEditor } from './wish-editor.tsx';
import { voiceProviderName } from './words.ts';

/** The voice is requested after this pause in typing, because it depends on the name. */
const PAUSE_MS = 300;

export interface ProposedVoiceProps {
  /** The name of the proposed agent. */
  name: string;
  role: string;
  wish: VoiceWish | undefined;
  /** Whether the person can still change the wish. */
  open: boolean;
  onWish: (wish: VoiceWish) => void;
}

interface Answer {
  wish: VoiceWish;
  voice: VoiceCandidate | null;
}

/** Shows the voice that a proposed agent will get, with a sample and the wish. */
export function ProposedVoice({ name, role, wish, open, onWish }: ProposedVoiceProps) {
  const answer = useProposedVoice(name, role, wish);
  const sentence = useSampleSentence(name, role);
  if (!answer) return null;
  const { voice } = answer;
  return (
    <div className="grid gap-2 rounded-control border border-line px-3 py-2">
      <div className="flex min-h-7 items-center gap-2">
        <span className="text-text-3">Stimme</span>
        <span className="min-w-0 flex-1 wrap-anywhere">
          {voice
            ? `${voice.name} · ${voiceProviderName(voice.provider)}`
            : 'wird zugeordnet, sobald ein Anbieter verbunden ist'}
        </span>
        {voice && <VoicePreviewButton provider={voice.provider} voice={voice.id} text={sentence} />}
      </div>
      {open && (
        <>
          {/* A changed wish is shown at once, before the answer arrives. */}
          <VoiceWishEditor wish={{ ...answer.wish, ...wish }} onWish={onWish} genderOnly />
          <p className="text-label text-text-3">
            Andere Stimme oder mehr Merkmale: nach dem Anlegen im Profil.
          </p>
        </>
      )}
    </div>
  );
}

/**
 * Loads the voice for a proposed agent. The last answer stays until the next one arrives. Without any answer, the card
 * shows no voice.
 */
function useProposedVoice(name: string, role: string, wish: VoiceWish | undefined): Answer | null {
  const [answer, setAnswer] = useState<Answer | null>(null);
  const isFirst = answer === null;
  const question = JSON.stringify([name, role, wish]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the question is compared by its content, and an answer asks nothing new
  useEffect(() => {
    let isCurrent = true;
    const ask = async () => {
      const next = await api.voiceForProposal(name, role, wish).catch(() => null);
      if (isCurrent && next) setAnswer(next);
    };
    const timer = setTimeout(ask, isFirst ? 0 : PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [question]);
  return answer;
}
