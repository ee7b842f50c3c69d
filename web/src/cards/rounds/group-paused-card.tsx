/*
 * Tells why a group round has paused and, while the card is open, lets the person continue, hand
 * the decision to the lead or stop. A pause for a question gets no buttons, since it is answered
 * by writing in the round. `Choices` reads the round and its lead from the store and sends the
 * action with `api.resumeGroup`. Its progress comes from the chat's wish in the client, not from
 * the promise of that call.
 */
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { roundPass } from '../../client/rules/round-pass.ts';
import { selectAgent, selectChat, useBudgetsEnabled } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { stopKey, useWish } from '../../client/wishes/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CircleHelpIcon, CrownIcon, PauseIcon, PlayIcon, SquareIcon } from '../../ui/icons.ts';
import { ROUND_PAUSE_TITLES } from '../../widgets/records/rounds.tsx';
import type { MessageCardProps } from '../card-frame.tsx';
import { CardFrame } from '../card-frame.tsx';
import { PostsAndCosts } from './posts-and-costs.tsx';

/**
 * Needs an entry for each status other than `open`, because the card looks its label up here by
 * status.
 */
const OUTCOMES = { continued: 'weiter', stopped: 'gestoppt', answered: 'beantwortet' } as const;

/** Explains why a round is paused, and offers the ways to continue. */
export function GroupPausedCard({ message, card }: MessageCardProps<'group-paused'>) {
  const open = card.status === 'open';
  const question = card.reason === 'question';
  return (
    <CardFrame
      icon={question ? <CircleHelpIcon aria-hidden /> : <PauseIcon aria-hidden />}
      header={ROUND_PAUSE_TITLES[card.reason]}
      tone={open ? 'waiting' : undefined}
      trailing={
        <span className="text-label text-text-3">
          {card.status === 'open' ? <PostsAndCosts {...card} /> : OUTCOMES[card.status]}
        </span>
      }
      footer={
        open &&
        (question ? (
          <p className="text-text-3">Antworte einfach in der Runde.</p>
        ) : (
          <Choices chatId={message.chatId} reason={card.reason} />
        ))
      }
    >
      {card.text && <p className="text-pretty whitespace-pre-wrap wrap-anywhere text-text-2">{card.text}</p>}
    </CardFrame>
  );
}

type Action = 'continue' | 'lead' | 'stop';

function Choices({
  chatId,
  reason,
}: {
  chatId: string;
  reason: MessageCardProps<'group-paused'>['card']['reason'];
}) {
  const round = useAppStore((state) => selectChat(state, chatId)?.group);
  const lead = useAppStore((state) => selectAgent(state, round?.leadId));
  const costLimit = useBudgetsEnabled();
  // Remembers which button was clicked. It is not reset, and counts only while `isSending` is
  // true.
  const [chosen, setChosen] = useState<Action | null>(null);
  const isSending = useWish(stopKey(chatId))?.state === 'sending';

  function resume(action: Action): void {
    // `aria-disabled` does not block clicks as `disabled` would, so a second click has to be
    // stopped here.
    if (isSending) return;
    setChosen(action);
    // The composer says that the choice waits for the connection, or why it has failed.
    api.resumeGroup(chatId, action).catch(() => {});
  }
  const button = (action: Action) => ({
    busy: isSending && chosen === action,
    'aria-disabled': isSending,
    onClick: () => resume(action),
  });

  // Has a value only for a pause at the posts limit, with the round's limits known and budgets
  // enabled. If the pass allows 20 posts, the button reads „Weiter (20 mehr)“, otherwise just
  // „Weiter“.
  const more = round?.limits && costLimit && reason === 'posts' && roundPass(round, costLimit).limit;
  // The lead's button is left out when the round is stuck or its lead is not in the store.
  return (
    <>
      <Button variant="primary" {...button('continue')}>
        <PlayIcon aria-hidden />
        Weiter{more && ` (${more} mehr)`}
      </Button>
      {lead && reason !== 'stuck' && (
        <Button {...button('lead')}>
          <CrownIcon aria-hidden />
          <span className="truncate">{lead.name} entscheiden lassen</span>
        </Button>
      )}
      <Button {...button('stop')}>
        <SquareIcon aria-hidden />
        Stopp
      </Button>
    </>
  );
}
