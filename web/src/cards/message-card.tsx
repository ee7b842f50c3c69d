import type { Card, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { ComponentType } from 'react';
import { lazyView } from '../shell/lazy-view.tsx';
import { ItemBoundary } from '../widgets/item-boundary.tsx';
import { GroupNoteCard } from '../widgets/records/rounds.tsx';
import { AgentCreatedPill } from './agent-created-pill.tsx';
import { QuestionCard } from './answers/question-card.tsx';
import { ResultCard } from './answers/result-card.tsx';
import { ApprovalCard } from './approval/approval-card.tsx';
import type { MessageCardProps } from './card-frame.tsx';
import { KeepFocus } from './keep-focus.tsx';
import type { SeldomType } from './seldom-cards.tsx';

const CARDS: { [T in CardType]: ComponentType<MessageCardProps<T>> } = {
  'agent-proposal': seldom('agent-proposal'),
  'team-proposal': seldom('team-proposal'),
  'agent-created': ({ message, card }) => <AgentCreatedPill agentId={card.agentId} text={message.text} />,
  task: lazyView(async () => (await import('./work/task-card.tsx')).TaskCard),
  approval: ApprovalCard,
  question: QuestionCard,
  result: ResultCard,
  takeover: seldom('takeover'),
  setting: seldom('setting'),
  handoff: seldom('handoff'),
  artifact: seldom('artifact'),
  commitment: seldom('commitment'),
  'app-request': seldom('app-request'),
  'sign-in': seldom('sign-in'),
  routine: seldom('routine'),
  'project-proposal': seldom('project-proposal'),
  'round-proposal': seldom('round-proposal'),
  'skill-proposal': seldom('skill-proposal'),
  mission: seldom('mission'),
  'mission-check': seldom('mission-check'),
  call: seldom('call'),
  'voices-proposal': seldom('voices-proposal'),
  'group-paused': seldom('group-paused'),
  'group-note': GroupNoteCard,
  'group-summary': seldom('group-summary'),
  'round-result': seldom('round-result'),
  lesson: seldom('lesson'),
  'task-news': seldom('task-news'),
  'trust-suggestion': seldom('trust-suggestion'),
};

/** Renders the card of a message. Renders nothing for a card type that this version of the page doesn't know. */
export function MessageCard({ message }: { message: Message }) {
  const { card } = message;
  if (!card || !Object.hasOwn(CARDS, card.type)) return null;
  // `CARDS` maps each card type to a component for exactly that type, which TypeScript can't express here.
  const View = CARDS[card.type] as ComponentType<{ message: Message; card: Card }>;
  return (
    <KeepFocus key={message.id}>
      <ItemBoundary item={message}>
        <View message={message} card={card} />
      </ItemBoundary>
    </KeepFocus>
  );
}

function seldom<T extends SeldomType>(type: T) {
  return lazyView<MessageCardProps<T>>(async () => (await import('./seldom-cards.tsx')).SELDOM_CARDS[type]);
}
