import { mapOutsideCode } from '@norv/shared/messages/mentions';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import {
  GROUP_WORK_HOURS,
  type GroupMode,
  type GroupPauseReason,
  type GroupPerson,
} from '@norv/shared/records/round';
import { useMemo } from 'react';
import { typingLabel } from '../../client/events/typing.ts';
import { groupAgents, namedGroupPeople, personOf } from '../../client/rules/rounds.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { emptyList, getAppState, useAppStore } from '../../client/store.ts';

/** The title of the card that explains why a round is paused. */
export const ROUND_PAUSE_TITLES: Record<GroupPauseReason, string> = {
  posts: 'Runde pausiert',
  cost: 'Runde pausiert — Kosten',
  'ping-pong': 'Runde pausiert — Ping-Pong',
  question: 'Frage an dich',
  manual: 'Runde pausiert',
  budget: 'Runde pausiert — Kostengrenze erreicht',
  time: 'Arbeitsrunde pausiert — Zeit',
  stuck: 'Arbeitsrunde kommt nicht weiter',
  restart: 'Arbeitsrunde nach Neustart angehalten',
};

const newRound = sharedValue(false);

/** Opens the dialog for a new round. It can be called from anywhere in the page. */
export function openNewRound(): void {
  newRound.set(true);
}

/** The state of the dialog for a new round, for the component that renders it. */
export function useNewRoundOpen(): [boolean, (open: boolean) => void] {
  return [useSharedValue(newRound), newRound.set];
}

export interface RoundForm {
  mode: GroupMode;
  goal: string;
  /** The time limit as typed, possibly with a decimal comma. */
  hours: string;
}

export const NEW_ROUND_DEFAULTS: RoundForm = { mode: 'talk', goal: '', hours: String(GROUP_WORK_HOURS) };

/** Parses a number that may have a decimal comma. */
export function parseHours(text: string): number {
  return Number(text.replace(',', '.'));
}

/** Whether the hours are a valid time limit. With a very large number, the end would lie beyond the last valid date. */
export function isTimeLimit(hours: number): boolean {
  return hours > 0 && hours < 1_000_000;
}

/** Returns why a work round can't start yet, or null if it can. */
export function workRoundProblem({ goal, hours }: RoundForm, hasLead: boolean): string | null {
  if (!hasLead) return 'Eine Arbeitsrunde braucht eine Leitung.';
  if (!goal.trim()) return 'Eine Arbeitsrunde braucht ein Ziel.';
  return isTimeLimit(parseHours(hours)) ? null : 'Zeitgrenze in Stunden, z. B. 2.';
}

export function workRoundSettings({ goal, hours }: RoundForm) {
  const deadline = new Date(Date.now() + parseHours(hours) * 3_600_000).toISOString();
  return { mode: 'work' as const, goal: goal.trim(), deadline };
}

/** Returns the agents of a round, in the order of its members. */
export function useGroupAgents(chat: Chat): Agent[] {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const members = chat.group?.members;
  // biome-ignore lint/correctness/useExhaustiveDependencies: of the chat only its members matter
  return useMemo(() => groupAgents(chat, agents), [members, agents]);
}

/** Returns the people of a round except the signed-in one. */
export function otherGroupPeople(chat: Chat): GroupPerson[] {
  const me = selectMyUserId(getAppState());
  return (chat.group?.people ?? []).filter(({ userId }) => userId !== me);
}

/** Returns the names that can be mentioned in a chat: agents first, then people. */
export function useMentionNames(chat: Chat): string[] {
  const agents = useGroupAgents(chat);
  const people = chat.group?.people;
  // biome-ignore lint/correctness/useExhaustiveDependencies: of the chat only its people matter
  return useMemo(() => [...agents, ...namedGroupPeople(chat)].map(({ name }) => name), [agents, people]);
}

/** Returns for example "Anna, Emil und Ida schreiben". */
export function peopleTypingLabel(chat: Chat, userIds: readonly string[]): string | undefined {
  return typingLabel(userIds, (id) => personOf(chat, id)?.name);
}

const MENTION_ALL = /(?<![\p{L}\p{N}_.[])@(?:alle|all)(?![\p{L}\p{N}_])/giu;

/** Turns "@alle" and "@all" outside code into a link to the agents. */
export function allMentionsToMarkdown(text: string): string {
  return mapOutsideCode(text, (piece) => piece.replace(MENTION_ALL, '[@alle](#/agents)'));
}

/** A short note of the moderator between two messages. */
export function GroupNoteCard({ card }: { card: CardOf<'group-note'> }) {
  return (
    <p className="flex items-center gap-2 pl-8 font-mono md:pl-11 text-label text-text-3">
      <span aria-hidden className="h-px w-4 flex-none bg-line-strong" />
      <span className="truncate">{card.text}</span>
    </p>
  );
}
