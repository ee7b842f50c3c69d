import { sharedValue, useSharedValue } from '../../ui/shared-value.ts';

// The daemon sends no event when connections change. A step that ends after its dialog was closed counts here, so that
// the list of connections is loaded again.
const changes = sharedValue(0);

export function noteChangedConnections(): void {
  changes.set(changes.get() + 1);
}

export function useConnectionsVersion(): number {
  return useSharedValue(changes);
}
