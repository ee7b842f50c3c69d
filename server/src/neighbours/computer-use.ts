import type {
  ComputerUseLevel,
  ComputerUseSettings,
  ComputerUseStatus,
  InstalledApp,
} from '@norv/shared/computer-use/settings';
import type { McpEndpoint } from '#base/mcp/index.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { ComputerUseDevice } from '#services/computer-use/device.ts';
import type { AccessAnswer, AccessNeed, CheckResult } from '#services/tasks/types.ts';

export function computerUseStatus(device: ComputerUseDevice | null): ComputerUseStatus {
  return { device: device?.hello.name ?? null, capabilities: device?.hello.capabilities ?? null };
}

export interface InstalledApps {
  /** The helper, or the folders of the daemon's own Mac. */
  source: 'helper' | 'local' | null;
  /** Only with the helper. */
  device?: string;
  apps: InstalledApp[];
}

/** The apps to pick from in an agent's profile. `local`: the daemon's own folders may be read. */
export async function installedApps(
  _device: ComputerUseDevice | null,
  _local: boolean,
): Promise<InstalledApps> {
  return { source: null, apps: [] };
}

/** The hooks of a task's run for its computer-use server. */
export interface ComputerUseRun {
  agentName: string;
  agentColor: string;
  level: ComputerUseLevel;
  waitMs: number;
  runId: string;
  /** Whose vault values are masked. */
  userId: string;
  agentMascot: { id: string; color: string; image(): string | null };
  /** Adds a line to the task's timeline. */
  notice(text: string): void;
  /** The task's approval check. `force` replaces the policy's classification of the call. */
  check(tool: string, input: unknown, signal: AbortSignal, force?: Classification): Promise<CheckResult>;
  settings(): ComputerUseSettings;
  /** Asks the person for a missing level, app or folder. */
  request(need: AccessNeed, tool: string, signal: AbortSignal): Promise<AccessAnswer>;
  /** Called with a text while a call waits for the device, and with null when it goes on. */
  waiting(text: string | null): void;
}

/** Registers the server of one run; null when the device offers it no tools. */
export function computerUseMcp(
  _mcp: McpEndpoint,
  _device: ComputerUseDevice,
  _run: ComputerUseRun,
): { token: string; signOut(): void } | null {
  return null;
}

/** The section of the system prompt about the person's own computer. */
export function computerUsePrompt(
  _device: ComputerUseDevice,
  _level: ComputerUseLevel,
  _apps: string[],
  _dirs: string[],
): string {
  return '';
}

/** The picture of a figure as a data URL, for the helper's cursor. */
export function mascotDataUrl(_id: string, _color: string): string | null {
  return null;
}

/** The German phrase for a missing level, app or folder. */
export function needText({ kind, value }: AccessNeed): string {
  if (kind === 'app') return `die App „${value}“`;
  if (kind === 'dir') return `der Ordner ${value}`;
  const label = value === 'full' ? 'Voll' : value === 'operate' ? 'Bedienen' : 'Sehen';
  return `Stufe „${label}“ auf deinem Rechner`;
}
