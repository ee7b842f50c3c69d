import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { WebSocket } from 'ws';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { missing } from './missing.ts';

/** A full call, or a quick one without a greeting. */
export type SessionKind = 'call' | 'quick-call';

/** One call over its socket. */
export class CallSession {
  readonly kind: SessionKind;

  constructor(_socket: WebSocket, _engine: object, _agent: Agent, _chat: Chat, kind: SessionKind) {
    this.kind = kind;
  }

  /** Takes over the socket; fails when the call can't be set up. */
  async start(): Promise<void> {
    missing('Anrufe');
  }
}

/**
 * Tells for each tool call of a call's process whether it stems from words of the person or from the daemon's
 * own. Only then may it act in the person's name.
 */
export interface CallToolOrigin<Utterance> {
  /** Calls are announced under the id they carry. */
  strict: boolean;
  /** `announced` names tools that, without ids, need an announcement of their own, with the argument it binds. */
  wrap(tools: McpToolDef[], options?: { announced?: Record<string, string> }): McpToolDef[];
  turnStarted(daemonTurn: boolean, utterance?: Utterance): void;
  event(event: RunEvent): void;
  turnEnded(): void;
  /** Asked by a tool before it acts: true when the running call isn't the person's. Throws when nobody can tell. */
  locked(): boolean;
  /** What the person said when the running call was made. */
  utteranceOfCall(): Utterance | null;
}

const UNASSIGNED_TEXT =
  'Dieser Aufruf ließ sich keiner Äußerung des Nutzers zuordnen — versuch es noch einmal, wenn der Nutzer es gesagt hat.';

/** Can tell nothing, so no tool runs. */
export const noCallToolOrigin = <Utterance>(): CallToolOrigin<Utterance> => ({
  strict: false,
  wrap: (tools) => tools.map((tool) => ({ ...tool, handler: async () => UNASSIGNED_TEXT })),
  turnStarted: () => {},
  event: () => {},
  turnEnded: () => {},
  locked: () => true,
  utteranceOfCall: () => null,
});
