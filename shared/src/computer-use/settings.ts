/** The records and labels of computer use. The web's first script loads this file, so it imports nothing. */

/** What an agent may do on a person's own computer, from nothing to everything. */
export const SELECTABLE_LEVELS = ['off', 'see', 'operate', 'full'] as const;
export type ComputerUseLevel = (typeof SELECTABLE_LEVELS)[number];

export const LEVEL_LABEL: Readonly<Record<ComputerUseLevel, string>> = {
  off: 'aus',
  see: 'sehen',
  operate: 'bedienen',
  full: 'voll',
};

/** How freely the agent acts there beyond its level. */
export const COMPUTER_USE_AUTONOMIES = ['careful', 'independent', 'autopilot'] as const;
export type ComputerUseAutonomy = (typeof COMPUTER_USE_AUTONOMIES)[number];

export const AUTONOMY_LABEL: Readonly<Record<ComputerUseAutonomy, string>> = {
  careful: 'vorsichtig',
  independent: 'selbstständig',
  autopilot: 'Autopilot',
};

export interface ComputerUseSettings {
  level: ComputerUseLevel;
  /** Names of the apps the agent may operate; without any it operates nothing. */
  apps: string[];
  /** Folders for its shell. */
  dirs: string[];
  autonomy: ComputerUseAutonomy;
}

/** What holds for a person who has set nothing for an agent. */
export const COMPUTER_USE_OFF: Readonly<ComputerUseSettings> = {
  level: 'off',
  apps: [],
  dirs: [],
  autonomy: 'careful',
};

/** What the native helper on a person's computer reports about itself. */
export interface DeviceCapabilities {
  /** "mac", "windows", "linux" or another text. */
  platform: string;
  helper: { running: boolean; version?: string };
  permissions: { accessibility: boolean; screenRecording: boolean };
  locked: boolean;
  paused: boolean;
  pausedReason?: string;
  /** Who operates which app right now. */
  activity?: { agent: string; app: string };
  tools: string[];
  features?: string[];
}

/** The person's own computer that agents may operate. */
export interface ComputerUseStatus {
  device: string | null;
  capabilities: DeviceCapabilities | null;
  /** Why it can't be used, when the helper is too old. */
  blocked?: string;
}

/** The level, app or folder that a call lacks. */
export interface AccessNeed {
  kind: 'level' | 'app' | 'dir';
  value: string;
}

/** An entry of the app picker in an agent's profile. */
export interface InstalledApp {
  name: string;
  bundleId?: string;
  /** A PNG of 32 pixels, as a data URL. */
  icon?: string;
  running?: boolean;
  blocked?: boolean;
}
