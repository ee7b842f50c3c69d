import type { Timestamp } from './timestamp.ts';

/** An invitation for a new device. */
export interface PairingCode {
  /** Travels in the link and the QR code. */
  secret: string;
  /** For typing in. */
  code: string;
  expires: Timestamp;
  link: string;
  /** The link as SVG. */
  qrSvg: string;
  /** Where the device should reach the daemon; empty when it may not directly. */
  directUrl: string;
  /** Further addresses, the one in the QR code first. */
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
  /** Where the daemon connects. */
  relayLocal: string | null;
  /** Where phones do. */
  relayPublic: string | null;
  state: 'connected' | 'connecting' | 'offline' | 'off';
  hint: string | null;
  /** Heard from within the last moments. */
  devicesOnline: number;
}
