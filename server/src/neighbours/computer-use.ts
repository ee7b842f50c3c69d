import type { ComputerUseLevel, ComputerUseStatus } from '@norv/shared/computer-use';
import type { Effect } from '@norv/shared/records/approval';
import type { ComputerUseDevice } from '#services/computers/computer-use-device.ts';

/** The MCP server of a run that operates a person's own computer. */
export const COMPUTER_USE_MCP = 'computer_use';

export interface ComputerUseTool {
  name: string;
  /** The lowest level at which an agent may use it. */
  minLevel: Exclude<ComputerUseLevel, 'off'>;
  /** Whether it does something outside is only seen at its target. */
  effect: Extract<Effect, 'read' | 'internal'>;
  alwaysAsk?: true;
}

/** In the order in which agents see them. */
export const COMPUTER_USE_TOOLS: readonly ComputerUseTool[] = [
  { name: 'screenshot', minLevel: 'see', effect: 'read' },
  { name: 'list_windows', minLevel: 'see', effect: 'read' },
  { name: 'read_ui', minLevel: 'see', effect: 'read' },
  { name: 'locate', minLevel: 'see', effect: 'read' },
  { name: 'click', minLevel: 'operate', effect: 'internal' },
  { name: 'type', minLevel: 'operate', effect: 'internal' },
  { name: 'key', minLevel: 'operate', effect: 'internal' },
  { name: 'scroll', minLevel: 'operate', effect: 'internal' },
  { name: 'drag', minLevel: 'operate', effect: 'internal' },
  { name: 'ui_action', minLevel: 'operate', effect: 'internal' },
  { name: 'open_app', minLevel: 'operate', effect: 'internal' },
  { name: 'clipboard', minLevel: 'operate', effect: 'internal', alwaysAsk: true },
  { name: 'automation', minLevel: 'full', effect: 'internal', alwaysAsk: true },
  { name: 'shell', minLevel: 'full', effect: 'internal', alwaysAsk: true },
];

/** The tools that work only in apps of the agent's list. */
export const NEEDS_APP_LIST: readonly string[] = [
  'click',
  'type',
  'key',
  'scroll',
  'drag',
  'ui_action',
  'open_app',
  'automation',
];

const RANK: Record<ComputerUseLevel, number> = { off: 0, see: 1, operate: 2, full: 3 };

export function toolsForLevel(level: ComputerUseLevel): ComputerUseTool[] {
  return COMPUTER_USE_TOOLS.filter((tool) => RANK[tool.minLevel] <= RANK[level]);
}

/** The comparison form of an app's name; never shown. */
export function appleScriptAppKey(name: string): string {
  return name.normalize('NFKC').toLowerCase();
}

/** Judges apps and scripts on a person's own computer. All of it is pure and never fails. */
export interface AppPolicy {
  /** Whether an agent with this app list may operate the app. */
  appAllowed(app: string, allowed: readonly string[]): boolean;
  /** Whether a bundle id belongs to a chat or mail app, where a single key may send something. */
  isMessagingBundle(bundle: string | null | undefined): boolean;
  /** A script without comments and continued lines, the form in which the others expect it. */
  normalizeAppleScript(script: string): string;
  /** `background`: the person goes on working, so no app may come to the front. */
  checkAppleScript(normalized: string, options: { background: boolean }): AppleScriptVerdict;
  /** What is wrong with the apps that a script addresses, or null. */
  appleScriptTargetProblem(
    targets: readonly string[],
    app: string,
    allowed: readonly string[],
  ): AppleScriptTargetProblem | null;
  /** The apps of a script that only asks; null for every other one. */
  readOnlyAppleScript(normalized: string): { targets: string[] } | null;
  /** Whether it runs stored code that no card can show. */
  runsStoredMacroAppleScript(script: string): boolean;
}

export type AppleScriptVerdict = { reject: string } | AppleScriptFindings;

export interface AppleScriptFindings {
  reject?: undefined;
  /** The addressed apps, as written. */
  targets: string[];
  /** Sets a literal address that a browser runs as code. */
  javascriptURL: boolean;
}

export interface AppleScriptTargetProblem {
  code: 'unstable' | 'not-name' | 'blocked' | 'terminal' | 'not-allowed';
  /** The name as written. */
  name: string;
}

/** Whatever can't be judged is refused. */
export const noAppPolicy: AppPolicy = {
  appAllowed: () => false,
  isMessagingBundle: () => true,
  normalizeAppleScript: (script) => script,
  checkAppleScript: () => ({ reject: 'unchecked' }),
  appleScriptTargetProblem: (targets, app) => ({ code: 'not-allowed', name: targets[0] ?? app }),
  readOnlyAppleScript: () => null,
  runsStoredMacroAppleScript: () => true,
};

/** The computer to operate: the daemon's own Mac while its helper runs, else what `remote` finds. */
export function currentDevice(
  local: ComputerUseDevice | null | undefined,
  remote: () => ComputerUseDevice | null,
): ComputerUseDevice | null {
  return local?.hello.capabilities.helper.running ? local : remote();
}

export function computerUseStatus(device: ComputerUseDevice | null): ComputerUseStatus {
  return { device: device?.hello.name ?? null, capabilities: device?.hello.capabilities ?? null };
}

export interface InstalledApps {
  /** The helper, or the folders of the daemon's own Mac. */
  source: 'helper' | 'local' | null;
  /** Only with the helper. */
  device?: string;
  apps: { name: string; bundleId?: string; icon?: string; running?: boolean; blocked?: boolean }[];
}

/** The apps to pick from in an agent's profile. `local`: the daemon's own folders may be read. */
export async function installedApps(
  _device: ComputerUseDevice | null,
  _local: boolean,
): Promise<InstalledApps> {
  return { source: null, apps: [] };
}
