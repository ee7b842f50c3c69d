import { joinNames } from '@norv/shared/text';
import { useEffect, useMemo, useState } from 'react';
import { api } from '../api/index.ts';
import { type ById, emptyMap, useAppStore } from '../store.ts';
import { TYPING_TTL_MS } from './reduce.ts';

type Typing = ById<ById<number>>;

/**
 * How often continued typing is reported. It must be shorter than the time after which a person no longer counts as
 * typing.
 */
const REPORT_EVERY_MS = TYPING_TTL_MS / 2;

/** By chat: the time at which this page last reported the person as typing. */
const reported = new Map<string, number>();

/** Reports to the other people of a round that the person is typing, at most once in three seconds, or has stopped. */
export function reportTyping(chatId: string, on: boolean): void {
  if (!on) {
    endTyping(chatId);
    return;
  }
  const now = Date.now();
  const last = reported.get(chatId);
  if (last !== undefined && now - last < REPORT_EVERY_MS) return;
  reported.set(chatId, now);
  send(chatId, true);
}

export function endTyping(chatId: string): void {
  if (reported.delete(chatId)) send(chatId, false);
}

function send(chatId: string, on: boolean): void {
  api.typing(chatId, on).catch(() => {});
}

/** Returns the ids of the people who are typing in a chat at the time `now`. */
export function typingIds(typing: Typing | undefined, chatId: string, now: number): string[] {
  return Object.entries(typing?.[chatId] ?? emptyMap).flatMap(([userId, until]) =>
    until > now ? [userId] : [],
  );
}

/** Returns the time at which the next person no longer counts as typing, in the map of one chat or of all. */
export function nextTypingExpiry(map: ById<number | ById<number>>, now: number): number | undefined {
  const ends = Object.values(map)
    .flatMap((entry) => (typeof entry === 'number' ? entry : Object.values(entry)))
    .filter((until) => until > now);
  return ends.length > 0 ? Math.min(...ends) : undefined;
}

/** Returns the ids of the people who are typing in one chat. */
export function useTypingPeople(chatId: string): string[] {
  const inChat = useAppStore(({ typing }) => typing?.[chatId] ?? emptyMap);
  const now = useClock(inChat);
  return useMemo(() => typingIds({ [chatId]: inChat }, chatId, now), [inChat, chatId, now]);
}

/** Returns a function for lists of chats that gives the ids of the people typing in a chat. */
export function useTypingByChat(): (chatId: string) => string[] {
  const typing = useAppStore((state) => state.typing ?? emptyMap);
  const now = useClock(typing);
  return useMemo(() => (chatId) => typingIds(typing, chatId, now), [typing, now]);
}

/** Returns for example "Anna schreibt" or "Anna, Ben und Jemand schreiben", or undefined without ids. */
export function typingLabel(
  ids: readonly string[],
  nameOf: (id: string) => string | null | undefined,
): string | undefined {
  const names = ids.map((id) => nameOf(id) || 'Jemand');
  if (names.length === 0) return undefined;
  return `${joinNames(names)} ${names.length > 1 ? 'schreiben' : 'schreibt'}`;
}

/** Returns the current time and re-renders when somebody no longer counts as typing, because no event reports that. */
function useClock(map: ById<number | ById<number>>): number {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    const next = nextTypingExpiry(map, now);
    if (next === undefined) return;
    const timer = setTimeout(() => setNow(Date.now()), next - Date.now() + 20);
    return () => clearTimeout(timer);
  }, [map, now]);
  return now;
}
