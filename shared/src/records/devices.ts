import type { DeviceCapabilities } from '../computer-use/settings.ts';
import type { Timestamp } from './timestamp.ts';

/** A paired phone, browser or desktop app. */
export interface Device {
  id: string;
  name: string;
  /** "ios", "android", "web" or another text. */
  platform: string;
  /** Only devices with a key may talk over the relay. */
  pubkey: string | null;
  /** It can be notified. */
  push: boolean;
  created: Timestamp;
  lastSeen: Timestamp | null;
  /** The last way in: directly, or over the relay. */
  lastRoute: 'direct' | 'nostr' | null;
  revoked: Timestamp | null;
  /** The request comes from it. */
  thisDevice?: boolean;
  pushSettings: PushSettings;
  /** Missing is the owner. */
  userId?: string;
}

export const PUSH_LEVELS = ['all', 'decisions', 'off'] as const;
export type PushLevel = (typeof PUSH_LEVELS)[number];

/** "short": the agent and one sentence; "hint": only that an agent needs the person. */
export const PUSH_CONTENTS = ['short', 'hint'] as const;
export type PushContent = (typeof PUSH_CONTENTS)[number];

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
  /** Without Docker it starts no containers. */
  docker: boolean;
  /** It can check and list project folders. */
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
  /** For whom the device is paired. */
  userId?: string;
}
