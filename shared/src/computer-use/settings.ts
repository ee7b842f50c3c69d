/**
 * The records and labels of computer use. This file must not import anything, because the web interface loads it with
 * its first script.
 */

/** The levels of access to a person's own computer, from none to full. */
export const SELECTABLE_LEVELS = ['off', 'see', 'operate', 'full'] as const;
export type ComputerUseLevel = (typeof SELECTABLE_LEVELS)[number];

export const LEVEL_LABEL: Readonly<Record<ComputerUseLevel, string>> = {
  off: 'aus',
  see: 'sehen',
  operate: 'bedienen',
  full: 'voll',
};

/** How independently an agent acts on the person's computer within its level. */
export const COMPUTER_USE_AUTONOMIES = ['careful', 'independent', 'autopilot'] as const;
export type ComputerUseAutonomy = (typeof COMPUTER_USE_AUTONOMIES)[number];

export const AUTONOMY_LABEL: Readonly<Record<ComputerUseAutonomy, string>> = {
  careful: 'vorsichtig',
  independent: 'selbstständig',
  autopilot: 'Autopilot',
};

export interface ComputerUseSettings {
  level: ComputerUseLevel;
  /** The names of the apps that the agent may operate. With an empty list it can operate none. */
  apps: string[];
  /** The folders that the agent's shell may use. */
  dirs: string[];
  autonomy: ComputerUseAutonomy;
}

/** The settings that apply if a person has set nothing for an agent. */
export const COMPUTER_USE_OFF: Readonly<ComputerUseSettings> = {
  level: 'off',
  apps: [],
  dirs: [],
  autonomy: 'careful',
};

/** The capabilities that the native helper on a person's computer reports. */
export interface DeviceCapabilities {
  /** "mac", "windows", "linux" or another text. */
  platform: string;
  helper: { running: boolean; version?: string };
  permissions: { accessibility: boolean; screenRecording: boolean };
  locked: boolean;
  paused: boolean;
  pausedReason?: string;
  /** The agent that is currently operating an app. */
  activity?: { agent: string; app: string };
  tools: string[];
  features?: string[];
}

/** The person's own computer that agents may operate. */
export interface ComputerUseStatus {
  device: string | null;
  capabilities: DeviceCapabilities | null;
  /** Whether the daemon can only be reached through the relay. No computer can connect to such a daemon. */
  isRelayOnly?: boolean;
  /** The reason why the computer can't be used, if the helper is too old. */
  blocked?: string;
}

/** The commands to the helper that a person gives in the interface. */
export const HELPER_CONTROLS = ['pause', 'resume', 'stop', 'permissions'] as const;
export type HelperControl = (typeof HELPER_CONTROLS)[number];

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
