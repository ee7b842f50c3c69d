/*
 * Picks the component for a message's card and wraps it in what cards share. The type of the card
 * selects a component from a table, in which some are bundled directly and the others load on
 * demand. Around it lie the focus keeper, a boundary for the single item, and two contexts that
 * tell the card whether it is somebody else's turn and which card and status its decisions
 * concern.
 */
import type { Card, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { type ComponentType, useMemo } from 'react';
import { useAppStore } from '../client/store.ts';
import { cardKey } from '../client/wishes/index.ts';
import { lazyView } from '../shell/lazy-view.tsx';
import { ItemBoundary } from '../widgets/item-boundary.tsx';
import { GroupNoteCard } from '../widgets/records/rounds.tsx';
import { AgentCreatedPill } from './agent-created-pill.tsx';
import { QuestionCard } from './answers/question-card.tsx';
import { ResultCard } from './answers/result-card.tsx';
import { ApprovalCard } from './approval/approval-card.tsx';
import type { MessageCardProps } from './card-frame.tsx';
import { KeepFocus } from './keep-focus.tsx';
import type { LazyCardType } from './lazy-cards.tsx';
import { OthersTurn, selectOthersTurn } from './others-turn.ts';
import { CardContext } from './use-decision.ts';

/**
 * Unlike the icon table, this one requires an entry for each card type. The lazy components are
 * created once here and not during rendering, because a new component identity would make React
 * mount the card anew and lose its state.
 */
const CARDS: { [T in CardType]: ComponentType<MessageCardProps<T>> } = {
  'agent-proposal': lazyCard('agent-proposal'),
  'team-proposal': lazyCard('team-proposal'),
  'agent-created': ({ message, card }) => <AgentCreatedPill agentId={card.agentId} text={message.text} />,
  task: lazyView(async () => (await import('./work/task-card.tsx')).TaskCard),
  approval: ApprovalCard,
  question: QuestionCard,
  result: ResultCard,
  takeover: lazyCard('takeover'),
  setting: lazyCard('setting'),
  handoff: lazyCard('handoff'),
  artifact: lazyCard('artifact'),
  commitment: lazyCard('commitment'),
  'app-request': lazyCard('app-request'),
  'sign-in': lazyCard('sign-in'),
  routine: lazyCard('routine'),
  'project-proposal': lazyCard('project-proposal'),
  'round-proposal': lazyCard('round-proposal'),
  'skill-proposal': lazyCard('skill-proposal'),
  mission: lazyCard('mission'),
  'mission-check': lazyCard('mission-check'),
  call: lazyCard('call'),
  'voices-proposal': lazyCard('voices-proposal'),
  'group-paused': lazyCard('group-paused'),
  'group-note': GroupNoteCard,
  'group-summary': lazyCard('group-summary'),
  'round-result': lazyCard('round-result'),
  lesson: lazyCard('lesson'),
  'task-news': lazyCard('task-news'),
  'trust-suggestion': lazyCard('trust-suggestion'),
};

/** Renders the card of a message. Renders nothing for a card type that this version of the page doesn't know. */
export function MessageCard({ message }: { message: Message }) {
  const { card } = message;
  const othersTurn = useAppStore((state) => selectOthersTurn(state, message));
  // Some card types have no `status` field, and their context carries null.
  const status = card && 'status' in card ? card.status : null;
  // Keeps the same object until the id or status changes, because a new one would render all
  // readers of the context again.
  const context = useMemo(() => ({ about: cardKey(message.id), status }), [message.id, status]);
  // `Object.hasOwn` instead of a plain lookup, so that a type such as `toString` doesn't find an
  // inherited property. The return stands below the hooks, which must run in the same order on
  // each render.
  if (!card || !Object.hasOwn(CARDS, card.type)) return null;
  // `CARDS` maps each card type to a component for exactly that type, which TypeScript can't express here.
  const View = CARDS[card.type] as ComponentType<{ message: Message; card: Card }>;
  return (
    <KeepFocus key={message.id}>
      <ItemBoundary item={message}>
        <OthersTurn value={othersTurn}>
          <CardContext value={context}>
            <View message={message} card={card} />
          </CardContext>
        </OthersTurn>
      </ItemBoundary>
    </KeepFocus>
  );
}

/**
 * The module is evaluated once, so after the first lazy card the import for another type resolves
 * to the table already loaded.
 */
function lazyCard<T extends LazyCardType>(type: T) {
  return lazyView<MessageCardProps<T>>(async () => (await import('./lazy-cards.tsx')).LAZY_CARDS[type]);
}
