import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { errorCode, errorText } from '@norv/shared/errors';
import { keepIdleConnection } from '#base/idle-connection.ts';
import { bridgeAddress } from '#services/computers/host-gateway.ts';
import { LLM_BODY_MAX_BYTES } from '#services/harness/llm-proxy/route.ts';
import type { HttpAnswer } from '../messages.ts';
import { endpointOf, relayedHeaders } from '../relayed-calls.ts';
import type { NodeDocker } from './docker.ts';
import type { Log } from './log.ts';
import type { HubSession } from './session.ts';

/** Larger than the hub's own limits, so that the container gets the hub's explanation. */
const BODY_MAX_BYTES = LLM_BODY_MAX_BYTES + 1024 * 1024;
/** The default address of Docker's bridge. */
const DEFAULT_BRIDGE = '172.17.0.1';

interface Call {
  session: HubSession;
  response: ServerResponse;
  isModel: boolean;
}

/**
 * Forwards calls from containers of this machine to the hub's endpoints for agents. A token or placeholder of the run
 * determines what a caller may do. There is no time limit, because a call may wait for a person.
 */
export class McpRelay {
  readonly #port: number;
  readonly #log: Log;
  readonly #currentSession: () => HubSession | null;
  readonly #calls = new Map<string, Call>();
  readonly #servers = new Set<Server>();
  #bridge: 'missing' | 'opening' | 'open' = 'missing';
  #bridgeProblem = '';
  #isClosed = false;

  constructor(port: number, currentSession: () => HubSession | null, log: Log) {
    this.#port = port;
    this.#currentSession = currentSession;
    this.#log = log;
  }

  async listen(): Promise<void> {
    const problem = await this.#listenAt('127.0.0.1');
    if (problem) this.#log(`MCP-Port ${this.#port}: ${problem.message}`);
  }

  /**
   * Listens on Docker's bridge, to which the host's name in a container leads on Linux. The address may not exist
   * before the first container, so call this again after each start. Does nothing if the relay already listens there.
   */
  async listenOnBridge(docker: NodeDocker): Promise<void> {
    if (this.#bridge !== 'missing' || this.#isClosed) return;
    this.#bridge = 'opening';
    const named = await bridgeAddress((args) => docker.run(args, 10_000));
    const problem = await this.#listenAt(named ?? DEFAULT_BRIDGE);
    this.#bridge = problem ? 'missing' : 'open';
    if (!problem || errorCode(problem) === 'EADDRNOTAVAIL' || problem.message === this.#bridgeProblem) return;
    this.#bridgeProblem = problem.message;
    this.#log(`Container erreichen den Knoten nicht: ${problem.message}`);
  }

  /** Sends the hub's answer to the container. */
  answer(session: HubSession, { t, id, status, headers, bytes }: HttpAnswer): void {
    const call = this.#calls.get(id);
    if (call?.session !== session) return;
    const { response, isModel } = call;
    // The vendor's answer broke off. A normal end would make the command line take it for complete.
    const isBroken = isModel && response.headersSent && status !== response.statusCode;
    try {
      if (isBroken) response.destroy();
      else if (!response.headersSent) response.writeHead(status, headers);
      if (t === 'http-part') response.write(bytes);
      else response.end(bytes);
    } catch {
      // The hub sent an invalid status or header.
      response.destroy();
    }
    if (t === 'http-response') this.#calls.delete(id);
  }

  /** Ends the calls of a closed connection, whose answers can no longer arrive. */
  disconnected(session: HubSession): void {
    for (const [id, { session: own, response }] of this.#calls) {
      if (own !== session) continue;
      this.#calls.delete(id);
      if (response.headersSent) response.destroy();
      else response.writeHead(502).end(JSON.stringify({ error: 'Verbindung zum Hub getrennt' }));
    }
  }

  close(): void {
    this.#isClosed = true;
    for (const server of this.#servers) {
      server.close();
      server.closeAllConnections();
    }
  }

  /** Starts to listen on an address. Resolves with the error if that is impossible. */
  #listenAt(address: string): Promise<Error | null> {
    const server = createServer((request, response) => {
      this.#relay(request, response).catch((error) => {
        this.#log(`Fehler: ${errorText(error)}`);
        response.destroy();
      });
    });
    server.requestTimeout = 0;
    return new Promise((resolve) => {
      server.on('error', resolve);
      server.listen(this.#port, address, () => {
        if (this.#isClosed) server.close();
        else this.#servers.add(server);
        resolve(null);
      });
    });
  }

  async #relay(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.on('error', () => {});
    keepIdleConnection(response);
    const { method = 'GET', url: path = '', headers } = request;
    const session = this.#currentSession();
    const endpoint = endpointOf(path);
    if (!endpoint || !session?.isOpen) {
      response.writeHead(503).end();
      return;
    }
    const body = await readBody(request);
    if (body === 'incomplete') return;
    if (body === 'too large') {
      response.writeHead(413, { connection: 'close' }).end();
      return;
    }
    if (!session.isOpen) {
      response.writeHead(503).end();
      return;
    }
    const id = BigInt(`0x${randomBytes(8).toString('hex')}`).toString(36);
    const isModel = endpoint === 'model';
    this.#calls.set(id, { session, response, isModel });
    response.on('close', () => {
      // Model calls go on costing until the hub closes them. A tool call may have effects, so it runs to its end.
      if (this.#calls.delete(id) && isModel) session.send({ t: 'http-close', id });
    });
    const usual = isModel ? {} : { 'content-type': 'application/json', accept: '*/*' };
    const passedOn = { ...usual, ...relayedHeaders(endpoint, headers) };
    session.send({ t: 'http', id, method, path, headers: passedOn }, body);
  }
}

async function readBody(request: IncomingMessage): Promise<Buffer | 'too large' | 'incomplete'> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    // Keep the connection open after reading, because a refusal is still sent on it.
    for await (const chunk of request.iterator({ destroyOnReturn: false })) {
      size += chunk.length;
      if (size > BODY_MAX_BYTES) return 'too large';
      chunks.push(chunk);
    }
  } catch {
    // The container has closed the connection.
    return 'incomplete';
  }
  return Buffer.concat(chunks);
}
