import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { Routine, RoutineDecision, RoutineEvent, RoutineRun } from '@norv/shared/records/routine';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { notFound } from './missing.ts';

/** What agents do again and again, by the clock or when somebody calls from outside. */
export interface Routines {
  /** Runs what is due. `tickMs` is the time between two ticks. */
  tick(now: Date, tickMs?: number): void;
  /** The block `<routines>` for the agent's prompt; empty without any. */
  promptText(agentId: string, principal: string): string;
  /** `propose_routine` and `end_routine`. */
  tools(agent: Agent, where: { chatId: string; external: boolean }): McpToolDef[];

  /** What the agent reads when a routine wakes it; null when there is nothing to do any more. */
  wakeCallText(routineId: string): string | null;
  runStarted(routineId: string, runId: string): void;
  runEnd(routineId: string, outcome: RunOutcome): void;

  list(agentId?: string): Routine[];
  /** With the fields that are computed. */
  withInfo(routine: Routine): Routine;
  /** The values come as they were sent. */
  change(routineId: string, patch: Record<string, unknown>): Routine;
  end(routineId: string, actor: string, reason?: string | null, silent?: boolean): Routine;
  decide(messageId: string, decision: RoutineDecision): Message;
  runs(routineId: string): RoutineRun[];
  events(routineId: string): RoutineEvent[];

  /** A new token; the old address stops working. */
  generateWebhook(routineId: string): string;
  webhookUrl(routineId: string, base: string): { url: string; path: string };
  tokenMatches(routineId: string, token: string): boolean;
  /** Takes a call from outside. */
  receive(
    routineId: string,
    token: string | typeof PROBE,
    call: RoutineCall,
  ): { status: number; body: object };
}

/** In place of the token: a person tries out their own webhook. */
export const PROBE = Symbol('probe');

/** The largest body that a webhook takes: 256 KiB. */
export const WEBHOOK_BODY_MAX = 262_144;

export interface RoutineCall {
  method: string;
  headers: Record<string, string | string[] | undefined>;
  body: string;
  /** Bytes as received. */
  size: number;
}

/** How the run of a wake-up ended. */
export type RunOutcome =
  | { kind: 'ok'; runId?: string }
  /** It ran and had nothing to say. */
  | { kind: 'silent'; runId?: string }
  | { kind: 'error'; reason: string; runId?: string; stopped?: boolean }
  /** It never started. */
  | { kind: 'blocked'; reason: string }
  /** There was nothing to do. */
  | { kind: 'none' };

export const noRoutines = (): Routines => ({
  tick: () => {},
  promptText: () => '',
  tools: () => [],

  wakeCallText: () => null,
  runStarted: () => {},
  runEnd: () => {},

  list: () => [],
  withInfo: (routine) => routine,
  change: () => notFound(NO_ROUTINE),
  end: () => notFound(NO_ROUTINE),
  decide: () => notFound('Kein Routine-Vorschlag gefunden'),
  runs: () => notFound(NO_ROUTINE),
  events: () => notFound(NO_ROUTINE),

  generateWebhook: () => notFound(NO_WEBHOOK),
  webhookUrl: () => notFound(NO_WEBHOOK),
  tokenMatches: () => false,
  receive: () => ({ status: 404, body: { error: 'Unbekannter Webhook' } }),
});

const NO_ROUTINE = 'Routine nicht gefunden';
const NO_WEBHOOK = 'Webhook-Routine nicht gefunden';
