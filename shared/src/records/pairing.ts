import type { Timestamp } from './timestamp.ts';

/** An invitation for a new device. */
export interface PairingCode {
  /** The secret, which the link contains. */
  secret: string;
  /** The code for typing in by hand. */
  code: string;
  expires: Timestamp;
  link: string;
  /** The direct address as a QR code, which a phone's camera opens. Null if only this machine reaches the address. */
  qrSvg: string | null;
  /** The address at which the device reaches the daemon. Empty if direct connections aren't allowed. */
  directUrl: string;
  /** All addresses that other devices may reach, the most likely one first. */
  directSuggestions: string[];
  /** The relay's public address. */
  relay: string | null;
  /** The daemon's public key on the relay. */
  pub?: string | null;
  /** The short form for a terminal. */
  shortLink?: string | null;
}

/** The state of the relay bridge. */
export interface NostrStatus {
  active: boolean;
  pubkey: string | null;
  /** The relay's address for the daemon. */
  relayLocal: string | null;
  /** The relay's address for phones. */
  relayPublic: string | null;
  state: 'connected' | 'connecting' | 'offline' | 'off';
  hint: string | null;
  /** The number of devices that have recently been active. */
  devicesOnline: number;
}
