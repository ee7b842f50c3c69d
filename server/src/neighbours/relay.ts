import type { NostrStatus } from '@norv/shared/records/pairing';

/** The way to devices that can't reach the daemon directly. The engine's `nostr` is undefined while it is off. */
export interface NostrBridge {
  start(): Promise<void>;
  stop(): void;
  status(): NostrStatus;
  /** Devices or invitations changed: writes who may use the relay. */
  updateRelayList(): void;
}
