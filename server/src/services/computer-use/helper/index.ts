/**
 * The bridge to the native helper that operates a person's computer.
 *
 * The helper runs on the same machine, reads port and token from the token file, and connects over a WebSocket on the
 * loopback interface. Only one helper is used at a time, and only after its "hello". A new one replaces it and ends
 * its pending calls. The daemon on a Mac and the service of a node both use this bridge, so this folder must not
 * depend on the engine.
 */

import { randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { NO_HELPER, normalizeCapabilities } from '@norv/shared/computer-use/capabilities';
import { safeForeground } from '@norv/shared/computer-use/helper-result';
import type { DeviceCapabilities } from '@norv/shared/computer-use/settings';
import { errorText, UNKNOWN_OUTCOME } from '@norv/shared/errors';
import { type Fields, fields, listOf, parseJson } from '@norv/shared/json';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { safeEqual } from '#base/safe-equal.ts';
import type { HelperCommand, HelperResult, NodeToHelperMessage } from './protocol.ts';
import { removeTokenFile, writeTokenFile } from './token-file.ts';

/** The largest message. It must have room for a screenshot. */
const MESSAGE_MAX = 64 * 1024 * 1024;
const REPLACED = 4001;

const NOT_RUNNING = 'Der Norvd-Helfer läuft auf diesem Rechner nicht. Norvd-App öffnen.';
const RESTARTED = `Der Norvd-Helfer wurde neu gestartet. ${UNKNOWN_OUTCOME}`;
const ENDED = `Der Norvd-Helfer auf dem Rechner wurde beendet. ${UNKNOWN_OUTCOME}`;

export interface HelperBridgeOptions {
  /** The port, or 0 for any free one. The token file contains the actual port. */
  port: number;
  tokenFile: string;
  /** The operating system that is reported while no helper is connected. */
  platform: string;
  log?(line: string): void;
}

interface PendingCall {
  resolve(result: HelperResult): void;
  timer: NodeJS.Timeout;
}

/** Emits "ready" once the token file is written, and "change" whenever `capabilities()` may have changed. */
export class HelperBridge extends EventEmitter<{ ready: []; change: [] }> {
  readonly #options: HelperBridgeOptions;
  readonly #token = randomBytes(24).toString('base64url');
  readonly #server: WebSocketServer;
  readonly #pending = new Map<string, PendingCall>();
  /** The connected helper. */
  #socket: WebSocket | null = null;
  /** The capabilities of the connected helper. Null until it has said hello. */
  #helper: DeviceCapabilities | null = null;

  constructor(options: HelperBridgeOptions) {
    super();
    this.#options = options;
    this.#server = new WebSocketServer({
      host: '127.0.0.1',
      port: options.port,
      path: '/helper',
      maxPayload: MESSAGE_MAX,
      verifyClient: ({ req }: { req: IncomingMessage }) => {
        const header = req.headers.authorization ?? '';
        return safeEqual(header.replace(/^bearer\s+/i, ''), this.#token);
      },
    });
    this.#server.on('error', (error) => this.#log(`Helfer-Port ${options.port}: ${error.message}`));
    this.#server.on('listening', () => this.#announce());
    this.#server.on('connection', (socket) => this.#connect(socket));
  }

  capabilities(): DeviceCapabilities {
    return this.#helper ?? { platform: this.#options.platform, ...NO_HELPER };
  }

  /**
   * Calls a tool of the helper. Never rejects: each failure becomes an error result with a German text for the agent.
   */
  call(tool: string, args: Fields, timeoutMs = 60_000): Promise<HelperResult> {
    if (!this.#socket || !this.#helper) return Promise.resolve(failure(NOT_RUNNING));
    const id = randomBytes(8).toString('hex');
    const answer = new Promise<HelperResult>((resolve) => {
      const timer = setTimeout(
        () => this.#finish(id, failure(`Der Helfer antwortet nicht (${tool}). ${UNKNOWN_OUTCOME}`)),
        timeoutMs,
      );
      this.#pending.set(id, { resolve, timer });
    });
    send(this.#socket, { t: 'call', id, tool, args });
    return answer;
  }

  /** Sends a command, and returns whether a helper received it. The command "end" needs a run. */
  control(action: HelperCommand, run?: string): boolean {
    if (!this.#socket || !this.#helper || (action === 'end' && !run)) return false;
    send(this.#socket, { t: 'control', action, ...(run && { run: run.slice(0, 64) }) });
    return true;
  }

  close(): void {
    this.#socket?.close();
    this.#server.close();
    removeTokenFile(this.#options.tokenFile, this.#token);
  }

  #announce(): void {
    const address = this.#server.address();
    // The server was closed before it started to listen.
    if (!address || typeof address === 'string') return;
    try {
      writeTokenFile(this.#options.tokenFile, { port: address.port, token: this.#token });
    } catch (error) {
      this.#log(`Helfer findet Norvd nicht: ${errorText(error)}`);
      return;
    }
    this.emit('ready');
  }

  #connect(socket: WebSocket): void {
    const previous = this.#socket;
    // Reset this first, so that no call relies on the capabilities of the previous helper.
    this.#helper = null;
    this.#socket = socket;
    socket.on('error', () => socket.terminate());
    socket.on('message', (data) => {
      if (socket === this.#socket) this.#receive(data);
    });
    socket.on('close', () => {
      if (socket === this.#socket) this.#disconnect();
    });
    if (!previous) return;
    this.#endCalls(RESTARTED);
    previous.close(REPLACED, 'ersetzt');
    this.emit('change');
  }

  #disconnect(): void {
    this.#socket = null;
    this.#helper = null;
    this.#endCalls(ENDED);
    this.#log('Helfer getrennt');
    this.emit('change');
  }

  #receive(data: RawData): void {
    const message = fields(parseJson(data.toString()));
    switch (message.t) {
      case 'hello': {
        const hello = { ...message, helper: { running: true, version: message.version } };
        this.#helper = normalizeCapabilities(hello, this.#options.platform);
        const { platform, helper } = this.#helper;
        this.#log(`Helfer verbunden (${platform}, ${helper.version ?? 'ohne Version'})`);
        this.emit('change');
        return;
      }
      case 'state': {
        if (!this.#helper) return;
        const { permissions, locked, paused, pausedReason, activity } = message;
        const state = { ...this.#helper, permissions, locked, paused, pausedReason, activity };
        this.#helper = normalizeCapabilities(state, this.#options.platform);
        this.emit('change');
        return;
      }
      case 'result':
        if (typeof message.id === 'string') this.#finish(message.id, resultOf(message));
    }
  }

  #finish(id: string, result: HelperResult): void {
    const call = this.#pending.get(id);
    if (!call) return;
    this.#pending.delete(id);
    clearTimeout(call.timer);
    call.resolve(result);
  }

  #endCalls(reason: string): void {
    for (const id of [...this.#pending.keys()]) this.#finish(id, failure(reason));
  }

  #log(line: string): void {
    this.#options.log?.(line);
  }
}

function resultOf({ content, isError, approval, request, foreground, avatar }: Fields): HelperResult {
  const note = safeForeground(foreground);
  return {
    content: listOf(content),
    isError,
    approval,
    request,
    ...(note !== undefined && { foreground: note }),
    ...(avatar === 'missing' && { avatarMissing: true }),
  };
}

function failure(text: string): HelperResult {
  return { content: [{ type: 'text', text }], isError: true };
}

function send(socket: WebSocket, message: NodeToHelperMessage): void {
  socket.send(JSON.stringify(message));
}
