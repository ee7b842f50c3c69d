/** Validates the capabilities that a native helper reports. */

import { fields } from '../json.ts';
import { cut } from '../text.ts';
import type { DeviceCapabilities } from './settings.ts';
import { COMPUTER_USE_TOOLS } from './tool-table.ts';

/** The features that the daemon knows; any other that a helper reports is dropped. */
export const HELPER_FEATURES = ['background', 'norvd-title', 'relaunch', 'visible', 'session'] as const;
export type HelperFeature = (typeof HELPER_FEATURES)[number];

/** The capabilities of a computer without a running helper; the caller adds the platform. */
export const NO_HELPER: Readonly<Omit<DeviceCapabilities, 'platform'>> = {
  helper: { running: false },
  permissions: { accessibility: false, screenRecording: false },
  locked: false,
  paused: false,
  tools: [],
};

/** Platforms whose helper need not report "norvd-title". */
const NORVD_TITLE_EXEMPT: readonly string[] = [];

const TOOL_NAMES: ReadonlySet<string> = new Set(COMPUTER_USE_TOOLS.map((tool) => tool.name));
const FEATURE_NAMES: ReadonlySet<string> = new Set(HELPER_FEATURES);

export function hasFeature(
  capabilities: DeviceCapabilities | null | undefined,
  feature: HelperFeature,
): boolean {
  return capabilities?.features?.includes(feature) ?? false;
}

/**
 * Whether the helper is too old to be used. A helper that can't recognise Norvd's own window could let an agent approve
 * its own cards.
 */
export function helperOutdated(capabilities: DeviceCapabilities | null | undefined): boolean {
  if (!capabilities?.helper.running || NORVD_TITLE_EXEMPT.includes(capabilities.platform)) return false;
  return !hasFeature(capabilities, 'norvd-title');
}

export function helperOutdatedText(device: string): string {
  return `Der Helfer auf ${device} ist zu alt für diese Norvd-Version — Mein Rechner bleibt aus, bis du die Norvd-App auf ${device} aktualisierst.`;
}

/** Converts untrusted input into valid capabilities. `platform` is used if the input contains none. */
export function normalizeCapabilities(value: unknown, platform: string): DeviceCapabilities {
  const given = fields(value);
  const { running, version } = fields(given.helper);
  const { accessibility, screenRecording } = fields(given.permissions);
  const { agent, app } = fields(given.activity);
  return {
    platform:
      typeof given.platform === 'string' && given.platform !== '' ? cut(given.platform, 20) : platform,
    helper: { running: running === true, ...(typeof version === 'string' && { version: cut(version, 40) }) },
    permissions: { accessibility: accessibility === true, screenRecording: screenRecording === true },
    locked: given.locked === true,
    paused: given.paused === true,
    ...(typeof given.pausedReason === 'string' && { pausedReason: cut(given.pausedReason, 120) }),
    ...(typeof agent === 'string' &&
      typeof app === 'string' && { activity: { agent: cut(agent, 60), app: cut(app, 60) } }),
    tools: knownNames(given.tools, TOOL_NAMES),
    ...(Array.isArray(given.features) && { features: knownNames(given.features, FEATURE_NAMES) }),
  };
}

/** Returns each known name once, because the list of another machine may repeat a name endlessly. */
function knownNames(list: unknown, known: ReadonlySet<string>): string[] {
  return Array.isArray(list) ? [...new Set(list)].filter((name) => known.has(name)) : [];
}
