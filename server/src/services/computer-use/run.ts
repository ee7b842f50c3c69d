import type { AccessNeed, ComputerUseLevel, ComputerUseSettings } from '@norv/shared/computer-use/settings';
import type { ProgressSetting } from '#base/mcp/progress.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { AccessAnswer, CheckResult } from '#services/tasks/types.ts';

/** The part of a task run that the computer-use server needs. */
export interface ComputerUseRun {
  agentName: string;
  /** Whose vault values are masked. */
  userId?: string | null;
  /** The colour of the agent's cursor, "#rrggbb". */
  agentColor?: string;
  agentMascot?: { id: string; color?: string; image?(): string | null };
  /** Names the run's session in a helper that operates in the background. */
  runId?: string;
  /** At the start of the run; "off" gives no server. */
  level: ComputerUseLevel;
  /** The longest wait for a locked or paused computer. */
  waitMs: number;
  /** Defaults to `WAITS_FOR_PEOPLE`. */
  progress?: ProgressSetting;
  /** The agent's current rights, with everything that was granted for this task. */
  settings(): ComputerUseSettings;
  /** Asks the person for a missing level, app or folder. `tool` has no prefix. */
  request(need: AccessNeed, tool: string, signal: AbortSignal): Promise<AccessAnswer>;
  /** The task's approval check. `force` replaces the policy's classification and never uses an older approval. */
  check(tool: string, input: unknown, signal: AbortSignal, force?: Classification): Promise<CheckResult>;
  /** Called with a text while a call waits for the computer, and with null when it goes on. */
  waiting(text: string | null): void;
  /** Adds a line to the task's timeline: an app came briefly to the front. */
  notice?(text: string): void;
}
