import { sharedValue, useSharedValue } from '../../client/shared-value.ts';

// Increased when a connection was changed after its dialog was closed, so that the list of connections loads again.
// The daemon sends no event for such changes.
const changes = sharedValue(0);

export function noteChangedConnections(): void {
  changes.set(changes.get() + 1);
}

export function useConnectionsVersion(): number {
  return useSharedValue(changes);
}
