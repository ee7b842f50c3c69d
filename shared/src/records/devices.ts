import type { DeviceCapabilities } from '../computer-use/settings.ts';
import type { Timestamp } from './timestamp.ts';

/** A paired phone, browser or desktop app. */
export interface Device {
  id: string;
  name: string;
  /** "ios", "android", "web" or another text. */
  platform: string;
  /** The device's public key. Only devices with a key can connect over the relay. */
  pubkey: string | null;
  /** Whether the device can receive push notifications. */
  push: boolean;
  created: Timestamp;
  lastSeen: Timestamp | null;
  /** How the device last connected: directly or over the relay. */
  lastRoute: 'direct' | 'nostr' | null;
  revoked: Timestamp | null;
  /** Whether this is the device that sent the request. */
  thisDevice?: boolean;
  pushSettings: PushSettings;
  /** The person who uses the device. If it is missing, this is the owner. */
  userId?: string;
}

export const PUSH_LEVELS = ['all', 'decisions', 'off'] as const;
export type PushLevel = (typeof PUSH_LEVELS)[number];

/**
 * The content of push notifications. "short" contains the agent's name and one sentence, and "hint" only that an agent
 * needs the person.
 */
export const PUSH_CONTENTS = ['short', 'hint'] as const;
type PushContent = (typeof PUSH_CONTENTS)[number];

export interface PushSettings {
  level: PushLevel;
  content: PushContent;
  /** "HH:MM" in the daemon's local time; may span midnight. */
  quietHours: { from: string; until: string } | null;
}

export interface PushTestResult {
  ok: boolean;
  hint: string | null;
}

/** A connected Mac or other desktop. */
export interface NodeInfo {
  deviceId: string;
  name: string;
  platform: string;
  version: string;
  /** Whether Docker is available. Containers can't be started without it. */
  docker: boolean;
  /** Whether the node can check and list project folders. */
  folders: boolean;
  capabilities: DeviceCapabilities;
}

/** A pairing that waits for confirmation on an existing device. */
export interface PairingRequest {
  id: string;
  name: string;
  platform: string;
  pubkey: string | null;
  created: Timestamp;
  expires: Timestamp;
  status: 'open' | 'approved' | 'rejected';
  /** The person for whom the device is paired. */
  userId?: string;
}
