import type { Device, PairingRequest, PushLevel } from '@norv/shared/records/devices';
import { byId } from '../../client/lookup.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import type { ClientState } from '../../client/store.ts';

export const PUSH_LEVEL_LABELS: Record<PushLevel, string> = {
  all: 'alle',
  decisions: 'nur Entscheidungen',
  off: 'aus',
};

/** The name of the device's person, or null for the current person. The owner sees everybody's devices. */
export function otherPersonOf(
  { userId }: Pick<Device | PairingRequest, 'userId'>,
  state: Pick<ClientState, 'app'>,
): string | null {
  if (!userId || userId === selectMyUserId(state)) return null;
  return byId(state.app?.users, userId)?.name ?? 'jemand anderes';
}

/** The advice beside the question about a new device. The owner is also asked about the devices that members pair. */
export function approvalAdvice(request: PairingRequest, state: Pick<ClientState, 'app'>): string {
  const person = otherPersonOf(request, state);
  return person
    ? `Nur zulassen, wenn ${person} das gerade selbst gekoppelt hat. Gefragt wird auch ${person}.`
    : 'Nur zulassen, wenn du das gerade selbst gekoppelt hast. Das Gerät zeigt dann alle deine Chats.';
}
