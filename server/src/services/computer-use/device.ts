/** The one interface to a person's own computer, whether the daemon runs on it or a node connects it. */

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
import type { HelperControl, HelperRunControl } from './helper/protocol.ts';

/**
 * Emits "capabilities" whenever the helper reports something new, and "closed" once, when the machine is gone. Many
 * calls listen at the same time, so an implementation lifts Node's limit of ten listeners.
 */
export interface ComputerUseDevice {
  readonly hello: { name: string; capabilities: DeviceCapabilities };
  /** A closed device never opens again. */
  readonly closed: boolean;
  /**
   * Never rejects. The answer has passed `safeHelperAnswer`. Once the signal has fired, the call ends at once with
   * "Lauf wurde gestoppt." and a late answer is dropped.
   */
  helperCall(tool: string, args: Fields, signal?: AbortSignal, timeoutMs?: number): Promise<HelperAnswer>;
  /** Returns whether the helper got the command; never rejects. Only the commands of a run carry `run`. */
  helperControl(action: HelperControl | HelperRunControl, options?: { run?: string }): Promise<boolean>;
  on(event: 'capabilities' | 'closed', listener: () => void): unknown;
  off(event: 'capabilities' | 'closed', listener: () => void): unknown;
}

export interface HelperAnswer {
  content: HelperContent[];
  isError: boolean;
  /** The helper stopped before an outward effect and asks for a card. */
  approval?: HelperApproval;
  /** The helper found that the call needs another app or folder. */
  request?: AccessNeed;
  /** A note for the person: an app came briefly to the front. */
  foreground?: string;
  /** The helper has lost the image of the agent's figure. */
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

/** Starts a call unless the signal has fired, and gives it up when the signal fires. */
export async function unlessStopped(
  signal: AbortSignal | undefined,
  call: () => Promise<HelperAnswer>,
): Promise<HelperAnswer> {
  const stopped = failedAnswer('Lauf wurde gestoppt.');
  if (signal?.aborted) return stopped;
  let stop = () => {};
  const stopping = new Promise<HelperAnswer>((resolve) => {
    stop = () => resolve(stopped);
  });
  signal?.addEventListener('abort', stop);
  try {
    return await Promise.race([call(), stopping]);
  } finally {
    signal?.removeEventListener('abort', stop);
  }
}

/** Exactly one machine is operated: the daemon's own Mac while its helper runs, else the one that `remote` finds. */
export function currentDevice(
  local: ComputerUseDevice | null | undefined,
  remote: () => ComputerUseDevice | null,
): ComputerUseDevice | null {
  return local?.hello.capabilities.helper.running ? local : remote();
}
