import type { User } from '@norv/shared/records/state';
import { useEffect, useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { onServerEvent } from '../../client/events/dispatch.ts';
import { listOf } from '../../client/http.ts';
import { openNewChat } from '../../client/open-chat.ts';
import { personInitials } from '../../client/rules/rounds.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { Avatar } from '../../ui/display/avatar.tsx';
import { toastError } from '../toast-error.ts';

export type Person = Pick<User, 'id' | 'name'>;

export interface InitialsAvatarProps {
  name: string | null | undefined;
  size?: 'sm' | 'md';
  className?: string;
}

/** Shows a person's initials. Screen readers skip them, because the name is always shown beside them. */
export function InitialsAvatar({ name, size = 'md', className }: InitialsAvatarProps) {
  return (
    <Avatar size={size === 'sm' ? 'md' : 'default'} shape="square" className={className}>
      {personInitials(name)}
    </Avatar>
  );
}

const people = sharedValue<{ list: readonly Person[]; loaded: boolean }>({ list: [], loaded: false });

onServerEvent(({ type }) => {
  // People may have come and gone while the connection was interrupted.
  if (type === 'users.updated' || (type === 'hello' && people.get().loaded)) void loadPeople();
});

/** Loads all people of this installation again. A failed request leaves the list unchanged. */
export async function loadPeople(): Promise<void> {
  try {
    people.set({ list: listOf(await api.people()), loaded: true });
  } catch {
    // The menu of people loads the list again when it is next opened.
  }
}

/** Returns all people except the signed-in one. */
export function usePeople(): readonly Person[] {
  const { list, loaded } = useSharedValue(people);
  const me = useMyUserId();
  useEffect(() => {
    if (!loaded) void loadPeople();
  }, [loaded]);
  return useMemo(() => list.filter(({ id }) => id !== me), [list, me]);
}

/** Opens the direct conversation with another person, which is created if there is none. */
export async function openDirectMessage(userId: string): Promise<void> {
  try {
    await openNewChat(api.openDm(userId));
  } catch (error) {
    toastError(error);
  }
}
