import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { join } from 'node:path';
import { WebSocket } from 'ws';
import { answerManifest, answerPack, answerUnpack } from '../../server/src/services/node/folders/index.ts';
import { decodeFrame, encodeFrame } from '../../server/src/services/node/frames.ts';
import { type HttpAnswer, type HubMessage, readHubMessage } from '../../server/src/services/node/messages.ts';

type Answer = Record<string, unknown> & { bytes?: Buffer };
type Start = Extract<HubMessage, { t: 'start' }>;

/**
 * A fake node. Its synced folders are real ones, below `mirror`. The test decides about everything else that it does.
 */
export class FakeNode {
  readonly socket: WebSocket;
  /** The types of all messages from the hub, oldest first. */
  readonly log: string[] = [];
  readonly messages: HubMessage[] = [];
  /** Runs before a message is handled. It may change files, cut the connection or throw. */
  before: ((message: HubMessage) => unknown) | null = null;
  /** Answers requests other than those of a sync. Undefined fails the request. */
  answer: (message: HubMessage) => Answer | undefined | Promise<Answer | undefined> = () => undefined;
  /** Plays a process that the hub starts, and returns its exit code. */
  run: (start: Start, node: FakeNode) => number | null | Promise<number | null> = () => 0;
  /** While true, no message gets an answer. */
  sleeps = false;
  readonly #mirror: string;
  readonly #tunnels = new Map<string, Socket>();
  readonly #calls = new Map<string, (answer: HttpAnswer) => void>();

  /** `url` is that of the hub's node path, and `hello` changes the usual hello. Null sends none. */
  constructor(
    url: string,
    mirror: string,
    { hello = {}, headers = {} }: { hello?: Answer | null; headers?: Record<string, string> } = {},
  ) {
    this.#mirror = mirror;
    this.socket = new WebSocket(url, { headers, maxPayload: 512 * 1024 * 1024 });
    const usual = { name: 'MacBook', platform: 'linux', version: '1.0.0', image: 'norv/computer:test' };
    this.socket.on(
      'open',
      () => hello && this.send({ t: 'hello', ...usual, httpParts: true, modelCalls: true, ...hello }),
    );
    this.socket.on('message', (data: Buffer) => void this.#receive(data));
    this.socket.on('error', () => {});
  }

  /** Where a folder of the hub lies on the node. */
  path(hubFolder: string, ...names: string[]): string {
    return join(this.#mirror, 'mirror', hubFolder, ...names);
  }

  send(message: { t: string; [field: string]: unknown }, bytes?: Uint8Array): void {
    if (this.socket.readyState !== WebSocket.OPEN) return;
    this.socket.send(encodeFrame(message, bytes), { binary: false });
  }

  /** Calls the hub's MCP endpoint as a container on the node would. */
  http(
    request: { method: string; path: string; headers?: Record<string, string> },
    body = Buffer.alloc(0),
    onPart: (part: HttpAnswer) => void = () => {},
  ): Promise<HttpAnswer> {
    const id = randomUUID();
    return new Promise((resolve) => {
      this.#calls.set(id, (answer) => (answer.t === 'http-part' ? onPart(answer) : resolve(answer)));
      this.send({ t: 'http', id, ...request }, body);
    });
  }

  async #receive(data: Buffer): Promise<void> {
    const frame = decodeFrame(data);
    const message = frame && readHubMessage(frame);
    if (!message || this.sleeps) return;
    this.log.push(message.t);
    this.messages.push(message);
    if (this.#streams(message)) return;
    const id = 'id' in message ? message.id : undefined;
    try {
      // Await only when the test asks for it: during a pause here, a new process would miss its first input.
      if (this.before) await this.before(message);
      if (message.t === 'start') {
        const code = await this.run(message, this);
        this.send({ t: 'end', id, code });
        return;
      }
      const { bytes, ...fields } = (await this.#sync(message)) ?? (await this.answer(message)) ?? {};
      if (message.t !== 'welcome') this.send({ t: 'response', id, ok: true, ...fields }, bytes);
    } catch (error) {
      this.send({
        t: 'response',
        id,
        ok: false,
        error: error instanceof Error ? error.message : String(error),
      });
    }
  }

  /** Handles the messages of processes, tunnels and relayed calls. False for any other. */
  #streams(message: HubMessage): boolean {
    switch (message.t) {
      case 'in':
      case 'in-end':
      case 'signal':
        return true;
      case 'http-part':
      case 'http-response':
        this.#calls.get(message.id)?.(message);
        return true;
      case 'tcp-open': {
        const { id } = message;
        const socket = connect(Number(message.port), '127.0.0.1');
        this.#tunnels.set(id, socket);
        socket.on('data', (bytes) => this.send({ t: 'tcp-data', id }, bytes));
        socket.on('error', () => {});
        socket.on('close', () => this.#tunnels.delete(id) && this.send({ t: 'tcp-close', id }));
        return true;
      }
      case 'tcp-data':
        this.#tunnels.get(message.id)?.write(message.bytes);
        return true;
      case 'tcp-close': {
        const socket = this.#tunnels.get(message.id);
        this.#tunnels.delete(message.id);
        socket?.end();
        return true;
      }
      default:
        return false;
    }
  }

  async #sync(message: HubMessage): Promise<Answer | null> {
    const stagingRoot = join(this.#mirror, 'staging');
    switch (message.t) {
      case 'manifest':
        return await answerManifest(this.#root(message.folder));
      case 'unpack':
        return await answerUnpack(this.#root(message.folder), message, stagingRoot);
      case 'pack':
        return { bytes: await answerPack(this.#root(message.folder), message.files, stagingRoot) };
      default:
        return null;
    }
  }

  #root(folder: unknown) {
    const anchor = join(this.#mirror, 'mirror');
    mkdirSync(anchor, { recursive: true });
    return { anchor, rel: String(folder).split('/').filter(Boolean) };
  }
}
