/*
 * Gathers the components of many card types in one table, keyed by card type. The imports here are
 * static, so whoever loads this module gets the code of all these cards at once.
 * `message-card.tsx` therefore imports nothing but the type from here and fetches the table with a
 * dynamic import when a lazy card is needed. A static import of the table from there would pull
 * these cards into the first load.
 */
import type { CardType } from '@norv/shared/records/cards';
import type { ComponentType } from 'react';
import { TakeoverCard } from './answers/takeover-card.tsx';
import { AppRequestCard } from './apps/app-request-card.tsx';
import { SignInCard } from './apps/sign-in-card.tsx';
import { ArtifactCard } from './artifacts/artifact-card.tsx';
import type { MessageCardProps } from './card-frame.tsx';
import { MissionCard } from './missions/mission-card.tsx';
import { MissionCheckCard } from './missions/mission-check-card.tsx';
import { CallCard } from './notes/call-card.tsx';
import { CommitmentCard } from './notes/commitment-card.tsx';
import { HandoffCard } from './notes/handoff-card.tsx';
import { LessonCard } from './notes/lesson-card.tsx';
import { AgentProposalCard } from './people/agent-proposal-card.tsx';
import { TeamProposalCard } from './people/team-proposal-card.tsx';
import { ProjectProposalCard } from './proposals/project-proposal-card.tsx';
import { RoundProposalCard } from './proposals/round-proposal-card.tsx';
import { SkillProposalCard } from './proposals/skill-proposal-card.tsx';
import { TaskNewsCard } from './proposals/task-news-card.tsx';
import { TrustSuggestionCard } from './proposals/trust-suggestion-card.tsx';
import { VoiceProposalCard } from './proposals/voices-proposal-card.tsx';
import { GroupPausedCard } from './rounds/group-paused-card.tsx';
import { RoundResultCard } from './rounds/round-result-card.tsx';
import { GroupSummaryCard } from './rounds/round-summary.tsx';
import { RoutineCard } from './routines/routine-card.tsx';
import { SettingCard } from './setting/setting-card.tsx';

/**
 * The template takes in each card type that ends in `-proposal`, so a new one joins by itself, and
 * the compiler then demands an entry in `LAZY_CARDS`. `Extract` silently drops a literal that is
 * no card type, so a misspelt name shows up as an error in the table or in a call of `lazyCard`,
 * not here.
 */
export type LazyCardType = Extract<
  CardType,
  | `${string}-proposal`
  | 'setting'
  | 'app-request'
  | 'sign-in'
  | 'routine'
  | 'mission'
  | 'mission-check'
  | 'task-news'
  | 'trust-suggestion'
  | 'lesson'
  | 'group-summary'
  | 'artifact'
  | 'round-result'
  | 'group-paused'
  | 'handoff'
  | 'commitment'
  | 'call'
  | 'takeover'
>;

/** Cards that most chats do not contain. Their code is loaded after the first screen, or when a chat needs one. */
export const LAZY_CARDS: { [T in LazyCardType]: ComponentType<MessageCardProps<T>> } = {
  'agent-proposal': AgentProposalCard,
  'team-proposal': TeamProposalCard,
  setting: SettingCard,
  'app-request': AppRequestCard,
  'sign-in': SignInCard,
  routine: RoutineCard,
  'project-proposal': ProjectProposalCard,
  'round-proposal': RoundProposalCard,
  'skill-proposal': SkillProposalCard,
  'voices-proposal': VoiceProposalCard,
  mission: MissionCard,
  'mission-check': MissionCheckCard,
  'task-news': TaskNewsCard,
  'trust-suggestion': TrustSuggestionCard,
  takeover: TakeoverCard,
  call: CallCard,
  commitment: CommitmentCard,
  handoff: HandoffCard,
  'group-paused': GroupPausedCard,
  'round-result': RoundResultCard,
  artifact: ArtifactCard,
  'group-summary': GroupSummaryCard,
  lesson: LessonCard,
};
