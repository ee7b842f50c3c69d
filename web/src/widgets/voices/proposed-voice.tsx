import type { VoiceWish } from '@norv/shared/team/voice';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useDebounced } from '../../client/use-debounced.ts';
import { useSampleSentence, VoicePreviewButton } from './preview.tsx';
import { voiceProviderName } from './voice-texts.ts';
import { VoiceWishEditor } from './wish-editor.tsx';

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

/** Shows the voice that a proposed agent will get, with a sample and the wish. */
export function ProposedVoice({ name, role, wish, open, onWish }: ProposedVoiceProps) {
  const answer = useProposedVoice(name, role, wish);
  const sentence = useSampleSentence(name, role);
  if (!answer) return null;
  const { voice } = answer;
  return (
    <div className="grid gap-2 rounded-control border border-line px-3 py-2">
      <div className="ui-row min-h-7 items-center gap-x-2">
        <span className="text-text-3">Stimme</span>
        <span className="ui-row-text wrap-anywhere">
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
function useProposedVoice(name: string, role: string, wish: VoiceWish | undefined) {
  const question = useDebounced(JSON.stringify([name, role, wish]), PAUSE_MS);
  return useLoaded('voice', () => api.voiceForProposal(name, role, wish), question).data;
}
