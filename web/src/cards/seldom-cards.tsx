/*
 * Maps card types to the components that draw them, so a view can be looked up by the type of a
 * card. SeldomType picks the keys out of CardType, and the mapped type of SELDOM_CARDS then
 * demands one component for each key, with props narrowed to that card type.
 */
import type { CardType } from '@norv/shared/records/cards';
import type { ComponentType } from 'react';
import { AppRequestCard } from './apps/app-request-card.tsx';
import { SignInCard } from './apps/sign-in-card.tsx';
import type { MessageCardProps } from './card-frame.tsx';
import { MissionCard } from './missions/mission-card.tsx';
import { MissionCheckCard } from './missions/mission-check-card.tsx';
import { AgentProposalCard } from './people/agent-proposal-card.tsx';
import { TeamProposalCard } from './people/team-proposal-card.tsx';
import { ProjectProposalCard } from './proposals/project-proposal-card.tsx';
import { RoundProposalCard } from './proposals/round-proposal-card.tsx';
import { SkillProposalCard } from './proposals/skill-proposal-card.tsx';
import { TaskNewsCard } from './proposals/task-news-card.tsx';
import { TrustSuggestionCard } from './proposals/trust-suggestion-card.tsx';
import { RoutineCard } from './routines/routine-card.tsx';
import { SettingCard } from './setting/setting-card.tsx';

/**
 * The template pattern takes in each card type that ends in "-proposal", while the others have to
 * be named. A new proposal type in CardType therefore joins by itself, and SELDOM_CARDS fails to
 * compile until it has an entry.
 */
export type SeldomType = Extract<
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
>;

/** Offers, plans and settings: large cards that few chats hold, loaded after the first screen. */
export const SELDOM_CARDS: { [T in SeldomType]: ComponentType<MessageCardProps<T>> } = {
  'agent-proposal': AgentProposalCard,
  'team-proposal': TeamProposalCard,
  setting: SettingCard,
  'app-request': AppRequestCard,
  'sign-in': SignInCard,
  routine: RoutineCard,
  'project-proposal': ProjectProposalCard,
  'round-proposal': RoundProposalCard,
  'skill-proposal': SkillProposalCard,
  // No view yet.
  'voices-proposal': () => null,
  mission: MissionCard,
  'mission-check': MissionCheckCard,
  'task-news': TaskNewsCard,
  'trust-suggestion': TrustSuggestionCard,
};
