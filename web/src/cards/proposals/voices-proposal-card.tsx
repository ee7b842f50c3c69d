/*
 * Lists a proposed voice per agent, each with a preview, and lets the person take single voices,
 * take all or dismiss the proposal. Rows and footer buttons go through the same `apply`, so they
 * share one `useDecision` state: while one request runs, the other buttons are disabled. Which
 * voices are already taken comes from `card.applied`, not from local state. A row looks up its
 * agent in the store by the ID in the entry.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { api } from '../../client/api/index.ts';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { useSampleSentence, VoicePreviewButton } from '../../widgets/voices/preview.tsx';
import {
  joinWithDots,
  VOICE_GENDER_LABELS,
  voiceProviderName,
  voiceTraitLabel,
} from '../../widgets/voices/voice-texts.ts';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { useOthersTurn } from '../others-turn.ts';
import { useDecision } from '../use-decision.ts';

/** Proposed voices for several agents. The person can listen to them, and accept one or all. */
export function VoiceProposalCard({ message, card }: MessageCardProps<'voices-proposal'>) {
  // Errors go to a toast, as this card has no line for them.
  const { choice, busy, decide } = useDecision(toastError);
  const open = card.status === 'open';
  // Any value but null hides the „Nehmen“ buttons of the rows; previews stay available.
  const othersTurn = useOthersTurn();
  // The changes decide what is accepted: `{}` is sent for all voices, `agentIds` with one ID for a
  // single row, `dismiss` for none. The name only tells which button shows progress: 'all',
  // 'dismiss' or the agent's ID.
  const apply = (changes: Parameters<typeof api.applyVoices>[1], name: string) =>
    void decide(() => api.applyVoices(message.id, changes), name);
  return (
    <CardFrame
      icon={<CardTypeIcon type="voices-proposal" />}
      header="Stimmen für deine Agenten"
      tone={open ? 'highlight' : undefined}
      flush
      trailing={
        (card.status === 'done' && <ToneBadge tone="done">übernommen</ToneBadge>) ||
        (card.status === 'dismissed' && <ToneBadge>verworfen</ToneBadge>)
      }
      footer={
        open && (
          <>
            <Button
              variant="primary"
              busy={choice === 'all'}
              disabled={busy && choice !== 'all'}
              onClick={() => apply({}, 'all')}
            >
              Alle übernehmen
            </Button>
            <Button
              variant="ghost"
              className="ml-auto"
              busy={choice === 'dismiss'}
              disabled={busy && choice !== 'dismiss'}
              onClick={() => apply({ dismiss: true }, 'dismiss')}
            >
              Nicht jetzt
            </Button>
          </>
        )
      }
    >
      <ul className="max-h-[min(28rem,60dvh)] divide-y divide-line overflow-auto overscroll-contain">
        {card.entries.map((entry) => (
          <VoiceProposalRow
            key={entry.agentId}
            entry={entry}
            done={card.applied.includes(entry.agentId)}
            open={open && othersTurn === null}
            busy={busy}
            isTaking={choice === entry.agentId}
            take={() => apply({ agentIds: [entry.agentId] }, entry.agentId)}
          />
        ))}
      </ul>
    </CardFrame>
  );
}

interface VoiceProposalRowProps {
  entry: CardOf<'voices-proposal'>['entries'][number];
  /** The agent already uses this voice. */
  done: boolean;
  /**
   * Whether the voice can still be taken: the card is open and `useOthersTurn` gave null. It has
   * no effect once `done` is true.
   */
  open: boolean;
  /** A request of the card is running. `isTaking` is true if it belongs to this row. */
  busy: boolean;
  isTaking: boolean;
  take: () => void;
}

/** Renders nothing for an agent that was deleted meanwhile. */
function VoiceProposalRow({ entry, done, open, busy, isTaking, take }: VoiceProposalRowProps) {
  const agent = useAppStore((state) => selectAgent(state, entry.agentId));
  // Runs before the check for a missing agent, because React needs the same hooks in the same
  // order on every render. The fallbacks keep both arguments strings until then.
  const sentence = useSampleSentence(agent?.name ?? '', agent?.role ?? '');
  if (!agent) return null;
  // `voice` together with `provider` selects what the preview plays, while `voiceName` is only the
  // text for people.
  const { provider, voice, voiceName, wish } = entry;
  // `done` wins over `open`, so an accepted row keeps its badge after the card is closed. A row
  // that is neither shows just the preview.
  return (
    <li className="flex items-center gap-2 px-3.5 py-2 max-xs:flex-wrap max-xs:px-2">
      <div className="min-w-0 flex-1">
        <p className="wrap-anywhere">
          <span className="font-medium">{agent.name}</span> · {voiceName}
        </p>
        <p className="text-label text-text-3 wrap-anywhere">
          {joinWithDots(
            wish.gender && VOICE_GENDER_LABELS[wish.gender],
            ...(wish.character ?? []).map(voiceTraitLabel),
            voiceProviderName(provider),
          )}
        </p>
      </div>
      <VoicePreviewButton provider={provider} voice={voice} text={sentence} />
      {done ? (
        <ToneBadge tone="done">übernommen</ToneBadge>
      ) : (
        open && (
          <Button size="sm" busy={isTaking} disabled={busy && !isTaking} onClick={take}>
            Nehmen
          </Button>
        )
      )}
    </li>
  );
}
