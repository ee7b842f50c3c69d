import type { Card, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { ComponentType } from 'react';
import { GroupPausedCard } from '../chat/rounds/group-paused-card.tsx';
import { RoundResultCard } from '../chat/rounds/round-result-card.tsx';
import { GroupSummaryCard } from '../chat/rounds/round-summary.tsx';
import { lazyView } from '../shell/lazy-view.tsx';
import { GroupNoteCard } from '../widgets/rounds.tsx';
import { AgentCreatedPill } from './agent-created-pill.tsx';
import { QuestionCard } from './answers/question-card.tsx';
import { ResultCard } from './answers/result-card.tsx';
import { TakeoverCard } from './answers/takeover-card.tsx';
import { ApprovalCard } from './approval/approval-card.tsx';
import { ArtifactCard } from './artifacts/artifact-card.tsx';
import type { MessageCardProps } from './card-frame.tsx';
import { KeepFocus } from './keep-focus.tsx';
import { CallCard } from './quiet/call-card.tsx';
import { CommitmentCard } from './quiet/commitment-card.tsx';
import { HandoffCard } from './quiet/handoff-card.tsx';
import { LessonCard } from './quiet/lesson-card.tsx';
import type { SeldomType } from './seldom-cards.tsx';
import { TaskCard } from './work/task-card.tsx';

const CARDS: { [T in CardType]: ComponentType<MessageCardProps<T>> } = {
  'agent-proposal': seldom('agent-proposal'),
  'team-proposal': seldom('team-proposal'),
  'agent-created': ({ message, card }) => <AgentCreatedPill agentId={card.agentId} text={message.text} />,
  task: TaskCard,
  approval: ApprovalCard,
  question: QuestionCard,
  result: ResultCard,
  takeover: TakeoverCard,
  setting: seldom('setting'),
  handoff: HandoffCard,
  artifact: ArtifactCard,
  commitment: CommitmentCard,
  'app-request': seldom('app-request'),
  'sign-in': seldom('sign-in'),
  routine: seldom('routine'),
  'project-proposal': seldom('project-proposal'),
  'round-proposal': seldom('round-proposal'),
  'skill-proposal': seldom('skill-proposal'),
  mission: seldom('mission'),
  'mission-check': seldom('mission-check'),
  call: CallCard,
  'voices-proposal': seldom('voices-proposal'),
  'group-paused': GroupPausedCard,
  'group-note': GroupNoteCard,
  'group-summary': GroupSummaryCard,
  'round-result': RoundResultCard,
  lesson: LessonCard,
  'task-news': seldom('task-news'),
  'trust-suggestion': seldom('trust-suggestion'),
};

/** The card of a message, whatever its type. Of a type that this page doesn't know yet it draws nothing. */
export function MessageCard({ message }: { message: Message }) {
  const { card } = message;
  if (!card || !Object.hasOwn(CARDS, card.type)) return null;
  // The row of the card's own type takes exactly this card.
  const View = CARDS[card.type] as ComponentType<{ message: Message; card: Card }>;
  return (
    <KeepFocus key={message.id}>
      <View message={message} card={card} />
    </KeepFocus>
  );
}

function seldom<T extends SeldomType>(type: T) {
  return lazyView<MessageCardProps<T>>(async () => (await import('./seldom-cards.tsx')).SELDOM_CARDS[type]);
}
