/**
 * The quick call's stored settings. They contain the person's recordings of the wake word, which never leave this
 * computer.
 */
import { readFileSync } from 'node:fs';
import { replaceFile } from '@norv/server/base/files/durable-file';
import { errorText } from '@norv/shared/errors';
import type { QuickCallSettings, WakewordSettings } from '@norv/shared/installation/desktop-bridge';
import { fields, parseJson } from '@norv/shared/json';
import type { PlatformName } from '../platform/index.ts';

export interface StoredSettings
  extends Pick<QuickCallSettings, 'shortcut' | 'agent' | 'corner' | 'followUpSeconds'> {
  /** The last agent by connection, because agents' ids are only unique per server. */
  lastAgentIds: Record<string, string>;
  wakeword: Required<WakewordSettings>;
}

const FOLLOW_UP_SECONDS = 8;
const TEMPLATES_MAX = 3;
const FRAMES = { min: 20, max: 200 };
const FRAME_LENGTH = 24;
const FRAME_VALUE_MAX = 10_000;

const NO_WAKEWORD: Required<WakewordSettings> = {
  enabled: false,
  sensitivity: 'normal',
  templates: [],
  pauseOnBattery: true,
  confirm: true,
};

/** Reads the settings. A missing or damaged file and invalid fields give the defaults. */
export function readSettings(file: string, platform: PlatformName): StoredSettings {
  const { shortcut, agent, corner, followUpSeconds, lastAgentIds, wakeword } = fields(
    parseJson(readText(file)),
  );
  return {
    // On Windows, Alt+Space opens the window's menu.
    shortcut:
      typeof shortcut === 'string' ? shortcut : platform === 'darwin' ? 'Alt+Space' : 'Control+Alt+Space',
    agent: typeof agent === 'string' && agent ? agent : 'last',
    corner: corner === 'left' ? 'left' : 'right',
    followUpSeconds: clampSeconds(followUpSeconds, FOLLOW_UP_SECONDS),
    lastAgentIds: Object.fromEntries(
      Object.entries(fields(lastAgentIds)).filter(
        (entry): entry is [string, string] => typeof entry[1] === 'string',
      ),
    ),
    wakeword: { ...NO_WAKEWORD, ...cleanWakeword(wakeword) },
  };
}

/** Writes the settings. A failure is only logged, and the settings in memory remain valid until the app quits. */
export function writeSettings(file: string, settings: StoredSettings): void {
  try {
    replaceFile(file, `${file}.new`, JSON.stringify(settings, null, 2));
  } catch (error) {
    console.warn('[norv-app] quick-call.json', errorText(error));
  }
}

export function clampSeconds(value: unknown, fallback: number): number {
  const seconds = Number(value);
  return Number.isFinite(seconds) ? Math.min(60, Math.max(3, Math.round(seconds))) : fallback;
}

/** Keeps the valid fields. If one template is invalid, drops them all, so that the stored ones are kept. */
export function cleanWakeword(value: unknown): Partial<WakewordSettings> {
  const { enabled, sensitivity, templates, pauseOnBattery, confirm } = fields(value);
  return {
    ...(typeof enabled === 'boolean' && { enabled }),
    ...((sensitivity === 'low' || sensitivity === 'normal' || sensitivity === 'high') && { sensitivity }),
    ...(areTemplates(templates) && { templates }),
    ...(typeof pauseOnBattery === 'boolean' && { pauseOnBattery }),
    ...(typeof confirm === 'boolean' && { confirm }),
  };
}

function areTemplates(value: unknown): value is number[][][] {
  return Array.isArray(value) && value.length <= TEMPLATES_MAX && value.every(isTemplate);
}

function isTemplate(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.length >= FRAMES.min &&
    value.length <= FRAMES.max &&
    value.every((frame) => Array.isArray(frame) && frame.length === FRAME_LENGTH && frame.every(isFrameValue))
  );
}

function isFrameValue(value: unknown): boolean {
  // This comparison is also false for `NaN`.
  return typeof value === 'number' && Math.abs(value) < FRAME_VALUE_MAX;
}

function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}
