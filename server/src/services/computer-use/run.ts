import type { AccessNeed, ComputerUseLevel, ComputerUseSettings } from '@norv/shared/computer-use/settings';
import type { ProgressSetting } from '#base/mcp/progress.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { AccessAnswer, CheckResult } from '#services/tasks/types.ts';
import type { ComputerUseDevice } from './device.ts';

/** The part of a task run that the computer-use server needs. */
export interface ComputerUseRun {
  agentName: string;
  /** The person whose vault values are masked. */
  userId?: string | null;
  /** The colour of the agent's cursor, "#rrggbb". */
  agentColor?: string;
  agentMascot?: { id: string; color?: string; image?(): string | null };
  /** The id of the run's session in a helper that operates in the background. */
  runId?: string;
  /** The level at the start of the run. With "off", no server is registered. */
  level: ComputerUseLevel;
  /** Returns the new connection of a machine that was away for a while. Null if it is still away. */
  reconnected?(): ComputerUseDevice | null;
  /** The longest time to wait while the computer is locked or paused. */
  waitMs: number;
  /** Defaults to `WAITS_FOR_PEOPLE`. */
  progress?: ProgressSetting;
  /** The agent's current rights, including those that were granted only for this task. */
  settings(): ComputerUseSettings;
  /** Asks the person for a missing level, app or folder. `tool` is the name without prefix. */
  request(need: AccessNeed, tool: string, signal: AbortSignal): Promise<AccessAnswer>;
  /**
   * Runs the task's approval check. `force` replaces the policy's classification and never uses an earlier approval.
   */
  check(tool: string, input: unknown, signal: AbortSignal, force?: Classification): Promise<CheckResult>;
  /** Called with a text while a call waits for the computer, and with null when the call continues. */
  waiting(text: string | null): void;
  /** Adds a note to the task's timeline, for example that an app was briefly in the foreground. */
  notice?(text: string): void;
}
