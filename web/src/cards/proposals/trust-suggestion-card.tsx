/*
 * Shows an offer to make a kind of decision for the person in future, with buttons to accept or
 * dismiss it while the card is open. A click sends the answer with `api.trust` through
 * `useDecision`, whose `choice` marks the clicked button as busy and blocks the other one. Once
 * `card.status` is no longer `open`, the buttons and the highlight disappear and a badge tells the
 * outcome.
 */
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError, CardTitle } from '../parts.tsx';
import { useDecision } from '../use-decision.ts';

/** An offer of the CEO to make a kind of decision that the person has repeatedly made in the same way. */
export function TrustSuggestionCard({ message, card }: MessageCardProps<'trust-suggestion'>) {
  const { choice, error, decide } = useDecision();
  const open = card.status === 'open';
  // The word serves twice: it is the value sent to the API and the name that `choice` is compared
  // with below. If one of them is renamed, the comparisons in both buttons must change too.
  const answer = (decision: 'accept' | 'dismiss') =>
    void decide(() => api.trust(message.id, decision), decision);
  // A closed card with any status other than `accepted` reads „abgelehnt“.
  return (
    <CardFrame
      icon={<CardTypeIcon type="trust-suggestion" />}
      header="Vorschlag"
      tone={open ? 'highlight' : undefined}
      trailing={
        !open &&
        (card.status === 'accepted' ? (
          <ToneBadge tone="done">Vollmacht angelegt</ToneBadge>
        ) : (
          <ToneBadge>abgelehnt</ToneBadge>
        ))
      }
      footer={
        open && (
          <>
            <Button
              variant="primary"
              busy={choice === 'accept'}
              disabled={choice === 'dismiss'}
              onClick={() => answer('accept')}
            >
              Ja
            </Button>
            <Button
              variant="ghost"
              className="ml-auto"
              busy={choice === 'dismiss'}
              disabled={choice === 'accept'}
              onClick={() => answer('dismiss')}
            >
              Nein
            </Button>
          </>
        )
      }
    >
      <CardTitle>{card.text}</CardTitle>
      <p className="text-pretty text-text-2">
        Soll ich das in Aufträgen künftig für dich entscheiden? Ich prüfe jede Karte weiter selbst — nur der
        Klick entfällt. Du siehst jede Entscheidung im Protokoll und kannst die Vollmacht unter Einstellungen
        jederzeit entfernen.
      </p>
      <CardError text={error} />
    </CardFrame>
  );
}
