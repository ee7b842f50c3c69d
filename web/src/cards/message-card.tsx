import type { Card, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { ComponentType } from 'react';
import { GroupPausedCard } from '../chat/rounds/group-paused-card.tsx';
import { RoundResultCard } from '../chat/rounds/round-result-card.tsx';
import { GroupSummaryCard } from '../chat/rounds/round-summary.tsx';
import { GroupNoteCard } from '../widgets/rounds.tsx';
import { AgentCreatedPill } from './agent-created-pill.tsx';
import { QuestionCard } from './answers/question-card.tsx';
import { ResultCard } from './answers/result-card.tsx';
import { TakeoverCard } from './answers/takeover-card.tsx';
import { ApprovalCard } from './approval/approval-card.tsx';
import { AppRequestCard } from './apps/app-request-card.tsx';
import { SignInCard } from './apps/sign-in-card.tsx';
import { ArtifactCard } from './artifacts/artifact-card.tsx';
import type { MessageCardProps } from './card-frame.tsx';
import { KeepFocus } from './keep-focus.tsx';
import { MissionCard } from './missions/mission-card.tsx';
import { MissionCheckCard } from './missions/mission-check-card.tsx';
import { AgentProposalCard } from './people/agent-proposal-card.tsx';
import { TeamProposalCard } from './people/team-proposal-card.tsx';
import { ProjectProposalCard } from './proposals/project-proposal-card.tsx';
import { RoundProposalCard } from './proposals/round-proposal-card.tsx';
import { SkillProposalCard } from './proposals/skill-proposal-card.tsx';
import { TaskNewsCard } from './proposals/task-news-card.tsx';
import { TrustSuggestionCard } from './proposals/trust-suggestion-card.tsx';
import { CallCard } from './quiet/call-card.tsx';
import { CommitmentCard } from './quiet/commitment-card.tsx';
import { HandoffCard } from './quiet/handoff-card.tsx';
import { LessonCard } from './quiet/lesson-card.tsx';
import { RoutineCard } from './routines/routine-card.tsx';
import { SettingCard } from './setting/setting-card.tsx';
import { TaskCard } from './work/task-card.tsx';

const CARDS: { [T in CardType]: ComponentType<MessageCardProps<T>> } = {
  'agent-proposal': AgentProposalCard,
  'team-proposal': TeamProposalCard,
  'agent-created': ({ message, card }) => <AgentCreatedPill agentId={card.agentId} text={message.text} />,
  task: TaskCard,
  approval: ApprovalCard,
  question: QuestionCard,
  result: ResultCard,
  takeover: TakeoverCard,
  setting: SettingCard,
  handoff: HandoffCard,
  artifact: ArtifactCard,
  commitment: CommitmentCard,
  'app-request': AppRequestCard,
  'sign-in': SignInCard,
  routine: RoutineCard,
  'project-proposal': ProjectProposalCard,
  'round-proposal': RoundProposalCard,
  'skill-proposal': SkillProposalCard,
  mission: MissionCard,
  'mission-check': MissionCheckCard,
  call: CallCard,
  'voices-proposal': Nothing,
  'group-paused': GroupPausedCard,
  'group-note': GroupNoteCard,
  'group-summary': GroupSummaryCard,
  'round-result': RoundResultCard,
  lesson: LessonCard,
  'task-news': TaskNewsCard,
  'trust-suggestion': TrustSuggestionCard,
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

/** For cards that have no view yet. */
function Nothing(): null {
  return null;
}
