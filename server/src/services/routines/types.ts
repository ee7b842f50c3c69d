import type { AcceptedCall } from '@norv/shared/api/routines';
import type { Engine } from '#engine/index.ts';

/** The engine fields that routines use. Read them at each call, because some services are created later. */
export type RoutinesEngine = Pick<
  Engine,
  | 'chatObstacle'
  | 'devices'
  | 'emit'
  | 'emitMessage'
  | 'externalBudget'
  | 'groups'
  | 'memory'
  | 'norvRemaining'
  | 'now'
  | 'push'
  | 'store'
  | 'vault'
  | 'waiting'
  | 'wake'
>;

/** How the wake-up of a routine ended. */
export type RunOutcome =
  /** The answer was posted. */
  | { kind: 'ok'; runId?: string }
  /** The agent ran and had nothing to say. */
  | { kind: 'silent'; runId?: string }
  | { kind: 'error'; reason: string; runId?: string; stopped?: boolean }
  /**
   * The run never started, no harness was able to do it, or its machine was lost. With `again`, nothing has failed: the
   * turn was dropped before the agent heard of it.
   */
  | { kind: 'blocked'; reason: string; again?: 'now' | 'later' }
  /** There was nothing to do. */
  | { kind: 'none' };

/** The key under which a webhook's wake-up reserves its share of the budget for external runs. */
export function budgetKey(routineId: string): string {
  return `routine:${routineId}`;
}

/** A wake-up of a routine with a schedule that is queued or running. */
export interface WakeUp {
  /** The run whose harness has started; null while the wake-up waits for the chat. */
  runId: string | null;
  /** When a tick first saw the model running, in epoch milliseconds. */
  modelSince: number | null;
  /** Whether people were already told that the wake-up takes too long. */
  reported: boolean;
}

/** A call of a webhook. */
export interface RoutineCall {
  method: string;
  headers: Readonly<Record<string, string | string[] | undefined>>;
  body: string;
  /** The size of the body as received, in bytes. */
  size: number;
}

/** The answer to a call of a webhook. */
export interface WebhookReply {
  status: number;
  body: AcceptedCall | { error: string };
}

/** Passed instead of a token when a person tests their own webhook. */
export const PROBE = Symbol('probe');

/** The largest body that a webhook accepts: 256 KiB. */
export const WEBHOOK_BODY_MAX = 262_144;

/** The most characters of a call's body that are stored. */
export const EVENT_STORE_MAX = 16_000;
