/**
 * What the start-up and the opening of connections use of the app's other parts. `main.ts` puts the real ones together.
 */
import type { ProfileKind } from '@norv/shared/desktop-bridge';
import type { OutgoingRequest, Page, PermissionRequest } from './platform/index.ts';

/** One daemon that the app can show. */
export interface ConnectionProfile {
  id: string;
  name: string;
  kind: 'local' | 'server';
  address: string;
  route: 'direct' | 'nostr';
  relay: string | null;
  norvdPub: string | null;
  deviceId: string | null;
  serverVersion?: string | null;
  pendingImportId?: string | null;
}

/** The stored connections. `token` and `sk` open sealed values and fail when the key store can't. */
export interface ProfileStore {
  list(): ConnectionProfile[];
  active(): ConnectionProfile | null | undefined;
  activate(id: string): void;
  create(
    fields: Omit<ConnectionProfile, 'id'> & { pairedAt: string; token: string | null; sk: string | null },
  ): ConnectionProfile;
  remove(id: string): void;
  update(id: string, patch: Partial<ConnectionProfile>): void;
  pendingToken(profile: ConnectionProfile): string | null;
  commitPendingToken(id: string): void;
  clearPendingToken(id: string): void;
  token(profile: ConnectionProfile): string | null;
  sk(profile: ConnectionProfile): string | null;
}

/** The daemon on this computer. */
export interface LocalDaemon {
  /** Completes the search path for programs, which an app gets shortened. */
  fixPath(): void;
  nudgeDocker(): void;
  start(): void;
  stop(): void;
  /** Whether a GET of the address is answered with success in time. */
  responds(address: string, limitMs?: number): Promise<boolean>;
  /** Resolves to false after the seconds, and as soon as the app quits. */
  waitFor(address: string, seconds: number): Promise<boolean>;
}

/** Serves a hidden server's interface on this computer, and passes its calls through a relay. */
export interface Bridge {
  readonly origin: string;
  /** The value of the cookie that admits the window. */
  readonly secret: string;
  start(): Promise<void>;
  stop(): void;
  version(): Promise<unknown>;
}

export interface BridgeOptions {
  webDir: string;
  relay: string;
  norvdPub: string;
  sk: string;
  port: number;
  /** The server's own address for files, if it has one. */
  address: string | null;
}

/** The processes that let agents use this computer. */
export interface Children {
  startHelper(): void;
  stopHelper(): void;
  /** Stops a node service that runs for another connection than this one. */
  stopOtherNode(store: ProfileStore, profile: ConnectionProfile): void;
  /** Starts, keeps or stops the node service for the connection that was opened; with null for both it stops. */
  syncNode(store: ProfileStore | null, profile: ConnectionProfile | null): void;
  stopNode(): void;
  /** The secret that lets the interface write to the local daemon; empty while there is none. */
  uiSecret(): string;
}

/** Requests to a server about data that were moved there. */
export interface ImportClient<Target = unknown> {
  /** Null when the connection has no way for such requests. */
  target(connection: Pick<ConnectionProfile, 'address' | 'route'> & Secrets): Target | null;
  /** The server's summary of its data. Rejects when the server refuses or can't be reached. */
  summary(target: Target, limitMs: number): Promise<unknown>;
  /** The server's public key at its relay, or null. */
  relayKey(address: string): Promise<string | null>;
}

interface Secrets {
  token: string | null;
  sk: string | null;
}

export interface QuickCall {
  /** Loads the panel's page from an origin, or destroys the panel. */
  preload(origin: string | null): void;
  page(): Page | null;
  ownsRequest(request: PermissionRequest | OutgoingRequest): boolean;
  destroy(): void;
  /** Releases the shortcut. */
  stop(): void;
}

/** What the interface calls a connection's kind. */
export function profileKind({ kind, route }: ConnectionProfile): ProfileKind {
  if (kind === 'local') return 'local';
  return route === 'nostr' ? 'relay' : 'direct';
}
