/*
 * Draws one handoff from the side of the chat it appears in. The direction picks which agent id
 * belongs to the other chat, and the store turns that id into a name and a figure. The receiving
 * chat gets a slim pill that is a button as a whole, the sending chat a framed card with a button
 * in its footer. Both open the chat named by the card's `chatId`.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { ofAgent, theAgent } from '@norv/shared/text';
import { openChat } from '../../client/open-chat.ts';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { ArrowRightIcon } from '../../ui/icons.ts';
import { CardFrame } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';

/** Shows that a request was handed over to another chat. Both chats have this card. */
export function HandoffCard({ card }: { card: CardOf<'handoff'> }) {
  const { direction, chatId, reason } = card;
  // The agent of the other chat.
  const otherId = direction === 'incoming' ? card.fromAgentId : card.toAgentId;
  // A null id means Norvd, and any other id an agent. The two cases are told apart by the id and
  // not by this lookup, so an agent that the store doesn't hold is called "Agent" and is not drawn
  // as Norvd.
  const agent = useAppStore((state) => selectAgent(state, otherId));
  const name = otherId === null ? 'Norvd' : (agent?.name ?? 'Agent');
  const norv = otherId === null;

  if (direction === 'incoming') {
    return (
      <button
        type="button"
        title={`Zum Chat mit ${theAgent(name, 'dative')}`}
        onClick={() => openChat(chatId)}
        className="mx-auto flex w-fit max-w-full items-center gap-2 rounded-full border border-line bg-raised py-1 pr-3 pl-2.5 text-ui text-text-2 transition-colors hover:bg-quiet"
      >
        <CardTypeIcon type="handoff" className="text-text-3" />
        <AgentAvatar agent={agent} norv={norv} size="xs" status={false} />
        <span className="truncate">
          {ofAgent(name, 'start')} weitergereicht
          {reason && ` — ${reason}`}
        </span>
      </button>
    );
  }

  // Only fills the second line of the card when no reason was given, since `reason || next` also
  // treats an empty reason as missing.
  const next = norv
    ? 'Norvd schlägt dir einen passenden Agenten vor.'
    : `${theAgent(name, 'start')} antwortet dir im eigenen Chat.`;
  return (
    <CardFrame
      icon={<CardTypeIcon type="handoff" />}
      header="Übergabe"
      footer={
        <Button size="sm" onClick={() => openChat(chatId)}>
          Zum Chat
          <ArrowRightIcon aria-hidden />
        </Button>
      }
    >
      <div className="flex items-center gap-3">
        <AgentAvatar agent={agent} norv={norv} status={false} />
        <div className="min-w-0">
          <p className="text-head font-medium">An {theAgent(name, 'accusative')} übergeben</p>
          <p title={reason || undefined} className="truncate text-text-3">
            {reason || next}
          </p>
        </div>
      </div>
    </CardFrame>
  );
}
