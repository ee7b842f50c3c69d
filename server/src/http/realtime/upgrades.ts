import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { errorText } from '@norv/shared/errors';
import type { Device } from '@norv/shared/records/devices';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { WebSocketServer } from 'ws';
import { computerKey } from '#services/computers/keys.ts';
import { FRAME_MAX_BYTES } from '#services/node/frames.ts';
import { acceptNode } from '#services/node/hub/index.ts';
import { mustTakeBack } from '#services/node/hub/take-back.ts';
import { bearerToken } from '../access/index.ts';
import { writeGuard } from '../access/write-guard.ts';
import type { Access, HttpContext } from '../context.ts';
import { foreignOrigin, fromContainer, queryOf } from '../request.ts';
import { proxyUpgrade } from '../view/vnc-proxy.ts';
import { Calls } from './calls.ts';
import type { Realtime } from './index.ts';

/** A request to turn a connection into a WebSocket. */
export interface Upgrade {
  readonly request: IncomingMessage;
  readonly connection: Duplex;
  /** The bytes that were received after the headers. */
  readonly head: Buffer;
}

/** How a request is refused. `drop` closes the connection without an answer. */
type Refusal = 'drop' | '401 Unauthorized' | '403 Forbidden' | '404 Not Found';

/** Passes each WebSocket request to the service for its path, or refuses it. */
export class Upgrades {
  readonly #http: HttpContext;
  readonly #realtime: Realtime;
  readonly #calls: Calls;
  readonly #nodes = new WebSocketServer({ noServer: true, maxPayload: FRAME_MAX_BYTES });

  constructor(http: HttpContext, realtime: Realtime) {
    this.#http = http;
    this.#realtime = realtime;
    this.#calls = new Calls(http.engine, realtime);
  }

  /** Accepts or refuses a request. Never throws. */
  handleUpgrade(upgrade: Upgrade): void {
    const { connection } = upgrade;
    // Add the listener first. Node has removed its own, so a connection reset by the client would be an uncaught error.
    connection.on('error', () => connection.destroy());
    try {
      const refusal = this.#accept(upgrade);
      if (refusal === 'drop') connection.destroy();
      else if (refusal) refuse(connection, refusal);
    } catch (error) {
      const reason = errorText(error);
      console.warn(`[norvd] Upgrade abgebrochen: ${reason.slice(0, 200)}`);
      connection.destroy();
    }
  }

  /** Returns why the request is refused; null if it was accepted. */
  #accept(upgrade: Upgrade): Refusal | null {
    const { request } = upgrade;
    if (fromContainer(request)) return 'drop';
    if (this.#http.signed.rewriteFile(request) === 'rejected') return this.#acceptRevokedNode(upgrade);
    if (foreignOrigin(request)) return 'drop';

    const url = request.url ?? '';
    const [, viewed] = /^\/computer\/([^/]+)\/websockify/.exec(url) ?? [];
    const [, called] = /^\/api\/agents\/([^/]+)\/call(?:\?|$)/.exec(url) ?? [];
    if (!viewed && !called && url !== '/node' && !url.startsWith('/ws')) return 'drop';
    // Pages always send an origin, and nodes never do.
    if (url === '/node' && request.headers.origin !== undefined) return 'drop';

    const access = this.#http.accessOf(request);
    if (!access) return this.#acceptRevokedNode(upgrade);
    if (viewed) return this.#acceptView(upgrade, access, decodeURIComponent(viewed));
    if (called) return this.#acceptCall(upgrade, access, decodeURIComponent(called));
    if (url === '/node') return this.#acceptNode(upgrade, access);
    this.#realtime.accept(upgrade, access, this.#http.viewerOf(request));
    return null;
  }

  /** Connects the live view of an agent's computer. Each person has a computer of their own for each agent. */
  #acceptView(upgrade: Upgrade, access: Access, agentId: string): Refusal | null {
    const { store, computer, bus, devices } = this.#http.engine;
    const user = this.#http.viewerOf(upgrade.request);
    // Accept only agent ids. With the key of a computer, a person could reach that of somebody else.
    if (!store.seesAgent(agentId, user)) return 'drop';
    const key = computerKey(agentId, user);
    if (!computer) return 'drop';
    const find = () => {
      const port = computer.vncPort(key);
      const secret = computer.vncSecret(key);
      // A container without a secret accepts every connection, so show no view at all.
      return port && secret ? { port, secret } : null;
    };
    // After a restart, the ports of the running containers are unknown until the containers have been adopted.
    void computer.ready.then(() => proxyUpgrade(upgrade, '/websockify', find));
    if (access.kind === 'device') {
      const { connection } = upgrade;
      const stop = bus.on('event', ({ type }) => {
        if (type === 'devices.updated' && devices.device(access.device.id)?.revoked) connection.destroy();
      });
      connection.once('close', stop);
    }
    return null;
  }

  /**
   * Accepts a person's machine, which then gets runs of that person. An agent's container must not pose as one, and on
   * a Mac it reaches the daemon over loopback, too. A node on this machine has its device's token, and a container has
   * none.
   */
  #acceptNode({ request, connection, head }: Upgrade, access: Access): Refusal | null {
    const { engine, admit } = this.#http;
    const device = access.kind === 'device' ? access.device : engine.devices.check(bearerToken(request));
    if (device && access.kind === 'local') admit(request, { kind: 'device', device, route: 'direct' });
    if (writeGuard(this.#http, request)) return '403 Forbidden';
    // Stored projects know the owner's node on this machine as "local".
    const isLocal = access.kind === 'local' && (!device || isOwner(device.userId || OWNER_ID));
    this.#connectNode({ request, connection, head }, device && !isLocal ? device.id : 'local');
    return null;
  }

  /** Lets a revoked machine in that still has files from here. It only gets told to delete them. */
  #acceptRevokedNode(upgrade: Upgrade): Refusal | null {
    const { engine } = this.#http;
    const device = this.#revokedNode(upgrade.request);
    if (!device || !mustTakeBack(engine, device.id)) return '401 Unauthorized';
    this.#connectNode(upgrade, device.id);
    return null;
  }

  #revokedNode(request: IncomingMessage): Device | null {
    const { engine, signed } = this.#http;
    if (request.url === '/node') return engine.devices.revokedWith(bearerToken(request));
    return request.url === '/file/node' ? signed.revokedNode(request) : null;
  }

  #connectNode({ request, connection, head }: Upgrade, deviceId: string): void {
    this.#nodes.handleUpgrade(request, connection, head, (socket) => {
      socket.on('error', () => socket.terminate());
      acceptNode(this.#http.engine, socket, deviceId, request.socket);
    });
  }

  #acceptCall(upgrade: Upgrade, access: Access, agentId: string): Refusal | null {
    const { request } = upgrade;
    const { store } = this.#http.engine;
    const user = this.#http.viewerOf(request);
    const agent = store.agent(agentId);
    const reachable = agent && !store.archived(agentId) && store.seesAgent(agentId, user);
    const chat = reachable && store.chatForAgent(agentId, user);
    if (!agent || !chat) return '404 Not Found';
    // Calls need the permission to write, because people can decide cards in them.
    if (writeGuard(this.#http, request)) return '403 Forbidden';
    const kind = queryOf(request).get('mode') === 'quick-call' ? 'quick-call' : 'call';
    this.#calls.accept(upgrade, { access, user, agent, chat, kind });
    return null;
  }
}

function refuse(connection: Duplex, refusal: Refusal): void {
  connection.once('finish', () => connection.destroy());
  // A device whose clock is wrong needs the date, to sign its request again.
  const date = new Date().toUTCString();
  connection.end(`HTTP/1.1 ${refusal}\r\nDate: ${date}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}
