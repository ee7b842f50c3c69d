import type { IncomingMessage } from 'node:http';
import type { SessionKind } from '@norv/shared/call/protocol';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { WebSocket, WebSocketServer } from 'ws';
import type { Engine } from '#engine/index.ts';
import { CallSession } from '#services/call/index.ts';
import type { Access } from '../context.ts';
import type { Realtime } from './index.ts';
import type { Upgrade } from './upgrades.ts';

const MESSAGE_MAX = 12 * 1024 * 1024;

/** How long another device has to close a call that was taken over. A connection that is dead never does. */
const TAKEOVER_CLOSE_MS = 1000;

/** The participants of a call. */
export interface Caller {
  access: Access;
  user: string;
  agent: Agent;
  chat: Chat;
  kind: SessionKind;
}

/**
 * The voice calls of one server. Each person has at most one call, which is the latest one, because two agents would
 * both hear every word.
 */
export class Calls {
  readonly #engine: Engine;
  readonly #realtime: Realtime;
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: MESSAGE_MAX });
  /** The socket of the current call, by person. */
  readonly #callPerPerson = new Map<string, WebSocket>();
  readonly #sessionKinds = new WeakMap<WebSocket, SessionKind>();

  constructor(engine: Engine, realtime: Realtime) {
    this.#engine = engine;
    this.#realtime = realtime;
  }

  accept({ request, connection, head }: Upgrade, caller: Caller): void {
    this.#server.handleUpgrade(request, connection, head, (socket) => {
      socket.on('error', () => socket.terminate());
      if (this.#take(socket, request, caller)) void this.#start(socket, caller);
    });
  }

  /** Assigns the call to the socket. Returns false for a quick call if the person is already in a normal one. */
  #take(socket: WebSocket, request: IncomingMessage, { access, user, kind }: Caller): boolean {
    const earlier = this.#callPerPerson.get(user);
    const talking = earlier?.readyState === WebSocket.OPEN && this.#sessionKinds.get(earlier) === 'call';
    if (kind === 'quick-call' && talking) {
      socket.close(4009, 'im Anruf');
      return false;
    }
    this.#sessionKinds.set(socket, kind);
    this.#realtime.belongsTo(socket, access);
    if (earlier) {
      earlier.close(4002, 'Anruf auf anderem Gerät übernommen');
      const limit = setTimeout(() => earlier.terminate(), TAKEOVER_CLOSE_MS).unref();
      earlier.once('close', () => clearTimeout(limit));
    }
    this.#callPerPerson.set(user, socket);
    this.#realtime.addCall(socket, request);
    socket.once('close', () => {
      if (this.#callPerPerson.get(user) === socket) this.#callPerPerson.delete(user);
    });
    return true;
  }

  async #start(socket: WebSocket, { access, agent, chat, kind }: Caller): Promise<void> {
    const { devices } = this.#engine;
    const isRevoked = () => access.kind === 'device' && devices.device(access.device.id)?.revoked !== null;
    try {
      await new CallSession(socket, this.#engine, agent, chat, { kind, isRevoked }).start();
    } catch (error) {
      console.error('[norvd] Anruf', error);
      socket.close(1011, 'Fehler');
    }
  }
}
