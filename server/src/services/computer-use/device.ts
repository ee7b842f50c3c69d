/** The common interface to a person's own computer, whether the daemon runs on it or a node connects it. */

import {
  type HelperApproval,
  type HelperContent,
  safeApproval,
  safeContent,
  safeForeground,
  safeRequest,
} from '@norv/shared/computer-use/helper-result';
import type { AccessNeed, DeviceCapabilities } from '@norv/shared/computer-use/settings';
import { type Fields, fields } from '@norv/shared/json';
import { nullOnAbort } from '#base/async/null-on-abort.ts';
import type { HelperCommand } from './helper/protocol.ts';

/**
 * Emits "capabilities" whenever the helper reports a change, and "closed" once, when the machine is disconnected.
 * Many calls listen at the same time, so implementations must raise Node's limit of ten listeners.
 */
export interface ComputerUseDevice {
  /** Missing for the Mac on which the daemon itself runs. */
  readonly deviceId?: string;
  readonly hello: { name: string; capabilities: DeviceCapabilities };
  /** A closed device never opens again. */
  readonly closed: boolean;
  /**
   * Runs a tool in the helper. Never rejects. The result has passed `safeHelperAnswer`. When the signal aborts, the
   * call ends at once with "Lauf wurde gestoppt." and a late answer is ignored.
   */
  helperCall(tool: string, args: Fields, signal?: AbortSignal, timeoutMs?: number): Promise<HelperAnswer>;
  /**
   * Sends a command, and returns whether the helper received it. Never rejects. Set `run` only for commands that
   * concern a run.
   */
  helperControl(action: HelperCommand, options?: { run?: string }): Promise<boolean>;
  on(event: 'capabilities' | 'closed', listener: () => void): unknown;
  off(event: 'capabilities' | 'closed', listener: () => void): unknown;
}

export interface HelperAnswer {
  content: HelperContent[];
  isError: boolean;
  /** Set if the helper stopped before an action with an effect on others, and needs an approval card. */
  approval?: HelperApproval;
  /** Set if the helper found that the call needs access to another app or folder. */
  request?: AccessNeed;
  /** A note for the person that an app was briefly in the foreground. */
  foreground?: string;
  /** Set if the helper no longer has the image of the agent's figure. */
  avatarMissing?: true;
}

/** Copies the known fields of a helper's result, which is outside input. */
export function safeHelperAnswer(result: unknown): HelperAnswer {
  const given = fields(result);
  const approval = safeApproval(given.approval);
  const request = safeRequest(given.request);
  const foreground = safeForeground(given.foreground);
  return {
    content: safeContent(given.content),
    isError: given.isError === true,
    ...(approval && { approval }),
    ...(request && { request }),
    ...(foreground !== undefined && { foreground }),
    ...(given.avatarMissing === true && { avatarMissing: true }),
  };
}

export function failedAnswer(text: string): HelperAnswer {
  return { content: [{ type: 'text', text }], isError: true };
}

/** Starts a call unless the signal has aborted, and stops waiting for it when the signal aborts. */
export async function callUnlessStopped(
  signal: AbortSignal | undefined,
  call: () => Promise<HelperAnswer>,
): Promise<HelperAnswer> {
  const stopped = failedAnswer('Lauf wurde gestoppt.');
  if (signal?.aborted) return stopped;
  return (await nullOnAbort(call(), signal)) ?? stopped;
}

/**
 * Sorts the machines of a person. Agents operate the first one, and pages show its state: one that an agent operates
 * already or that is paused, or else one that is not locked, because the person is probably there.
 */
export function sortedByUse(devices: readonly ComputerUseDevice[]): ComputerUseDevice[] {
  const rank = ({ hello: { capabilities } }: ComputerUseDevice) => {
    const { activity, paused, locked } = capabilities;
    return activity ? 0 : paused ? 1 : locked ? 3 : 2;
  };
  return devices.toSorted((one, other) => rank(one) - rank(other));
}
