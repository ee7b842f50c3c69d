import { setTimeout as wait } from 'node:timers/promises';
import { fields } from '@norv/shared/json';
import { NostrError } from './client.ts';

const APPROVAL_MS = 10 * 60_000;
const ASK_AGAIN_MS = 3_000;

/** The daemon's answer to a pairing request. The status is 202 until a person has approved the device. */
export interface PairingAnswer {
  status: number;
  body?: unknown;
}

export interface ApprovalOptions {
  /** Receives a text to show whenever the device still has to be approved on another one. */
  onWaiting?: ((hint: string) => void) | undefined;
  /** How long to wait for the approval. */
  waitMs?: number | undefined;
}

/**
 * Repeats a pairing request until a person has approved the device, and returns the first answer that isn't 202.
 * `request` has to throw for a refusal.
 */
export async function requestUntilApproved<T extends PairingAnswer>(
  request: () => Promise<T>,
  { onWaiting, waitMs = APPROVAL_MS }: ApprovalOptions,
): Promise<T> {
  for (const deadline = Date.now() + waitMs; ; await wait(ASK_AGAIN_MS)) {
    const answer = await request();
    if (answer.status !== 202) return answer;
    const { hint } = fields(answer.body);
    onWaiting?.(typeof hint === 'string' && hint ? hint : 'Warte auf Bestätigung auf einem anderen Gerät…');
    if (Date.now() > deadline) throw new NostrError(408, 'Die Kopplung wurde nicht rechtzeitig bestätigt.');
  }
}
