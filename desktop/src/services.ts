/**
 * The interfaces through which the start-up and the opener use other parts of the app. `main.ts` creates the
 * implementations.
 */
import type { ProfileKind } from '@norv/shared/installation/desktop-bridge';
import type { Profile, ProfileRecord } from './connection/profiles.ts';
import type { Page } from './platform/index.ts';

/** The processes that let agents use this computer. */
export interface Children {
  startHelper(): void;
  stopHelper(): void;
  /** Stops a node service that runs for another connection than this one. */
  stopOtherNode(store: Profile, profile: ProfileRecord): void;
  /** Starts, keeps or stops the node service for the connection that was opened; with null for both it stops. */
  syncNode(store: Profile | null, profile: ProfileRecord | null): void;
  stopNode(): void;
  /** The secret that lets the interface write to the local daemon; empty while there is none. */
  uiSecret(): string;
}

export interface QuickCall {
  /** Loads the panel's page from an origin, or destroys the panel. */
  preload(origin: string | null): void;
  /** The panel's page; null while there is no panel. */
  page(): Page | null;
  destroy(): void;
  /** Releases the shortcut. */
  stop(): void;
}

/** The kind of a connection in the interface's terms. */
export function profileKind({ kind, route }: ProfileRecord): ProfileKind {
  if (kind === 'local') return 'local';
  return route === 'nostr' ? 'relay' : 'direct';
}
