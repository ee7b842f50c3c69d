/**
 * Connects the node's real service to the hub's real connection, on a machine with the fake docker from `test/fakes`.
 */

import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished } from 'vitest';
import { WebSocketServer } from 'ws';
import { reservePort } from '../../../../../tools/port.mjs';
import { decodeFrame } from '../frames.ts';
import { NodeConnection, type NodeConnectionOptions } from '../hub/connection.ts';
import { readHello } from '../messages.ts';
import { type NodeOptions, type RunningNode, startNode } from './index.ts';

const FAKE_DOCKER = join(import.meta.dirname, '../../../../../test/fakes/docker.mjs');
export const IMAGE = 'norv/computer:test';

interface FakeContainer {
  mounts?: object[];
  labels?: Record<string, string>;
  running?: boolean;
  /** The text of the column "ports" of `docker ps`. */
  ports?: string;
}

/** The files with which the fake docker stores its state. */
class DockerFiles {
  readonly folder: string;
  readonly bin: string;

  constructor(folder: string) {
    this.folder = folder;
    this.bin = join(folder, 'docker');
    for (const kind of ['containers', 'volumes']) mkdirSync(join(folder, kind), { recursive: true });
    writeFileSync(join(folder, 'log'), '');
    const command = [process.execPath, FAKE_DOCKER, folder].map((part) => `"${part}"`).join(' ');
    writeFileSync(this.bin, `#!/bin/sh\nexec ${command} "$@"\n`, { mode: 0o755 });
  }

  add(name: string, { mounts = [], labels = {}, running = true, ports }: FakeContainer = {}): void {
    const container = JSON.stringify({ mounts, labels, running, ports });
    writeFileSync(join(this.folder, 'containers', name), container);
  }

  has(name: string): boolean {
    return existsSync(join(this.folder, 'containers', name));
  }

  addVolume(name: string, options: object | null): void {
    writeFileSync(join(this.folder, 'volumes', name), JSON.stringify(options));
  }

  /** `down` means that docker does not answer. `foreign` adds an unexpected mount to new containers. */
  set(state: 'down' | 'foreign', isOn: boolean): void {
    if (isOn) writeFileSync(join(this.folder, state), '');
    else rmSync(join(this.folder, state), { force: true });
  }

  /** Returns the commands so far, with their arguments. */
  calls(): string[] {
    return readFileSync(join(this.folder, 'log'), 'utf8').split('\n');
  }
}

/** A hub to which nodes can connect. */
export async function testHub() {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', maxPayload: 512 * 1024 * 1024 });
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  onTestFinished(() => {
    for (const client of server.clients) client.terminate();
    server.close();
  });
  return {
    url: `ws://127.0.0.1:${port}/node`,
    server,
    /** Waits for the next node that connects, and accepts it. */
    async accept(dataDir: string, options: Partial<NodeConnectionOptions> = {}): Promise<NodeConnection> {
      const [socket, request] = await once(server, 'connection');
      const [data] = await once(socket, 'message');
      const frame = decodeFrame(data);
      const hello = frame && readHello(frame);
      if (!hello) throw new Error('The node sent no hello');
      const connection = new NodeConnection(socket, {
        ...{ deviceId: 'dev_1', hello, dataDir, relay: () => {}, isProtected: () => false },
        bytesRead: () => request.socket.bytesRead,
        ...options,
      });
      onTestFinished(() => connection.close());
      return connection;
    },
  };
}

/** A machine on which a node can be started, several times if needed. */
export function testMachine() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'norv-node-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  const log: string[] = [];
  return {
    folder,
    mirror: join(folder, 'mirror'),
    docker: new DockerFiles(join(folder, 'docker')),
    log,
    async start(url: string, options: Partial<NodeOptions> = {}): Promise<RunningNode & { mcpPort: number }> {
      const { port: mcpPort, release } = await reservePort();
      const node = startNode({
        ...{ url, headers: () => ({}), name: 'Testrechner', platform: 'linux', version: '1.0.0' },
        ...{
          image: IMAGE,
          mcpPort,
          mirror: join(folder, 'mirror'),
          dockerBin: join(folder, 'docker/docker'),
        },
        rootsFile: join(folder, 'roots.json'),
        log: (line) => log.push(line),
        ...options,
      });
      onTestFinished(async () => {
        await node.stop();
        release();
      });
      return Object.assign(node, { mcpPort });
    },
  };
}

/** Returns a node that is connected and has applied its first welcome message. */
export async function connectedNode(
  options: { node?: Partial<NodeOptions>; hub?: Partial<NodeConnectionOptions> } = {},
) {
  const hub = await testHub();
  const machine = testMachine();
  const dataDir = '/srv/hub';
  const accepted = hub.accept(dataDir, options.hub);
  const node = await machine.start(hub.url, options.node);
  const connection = await accepted;
  await expect.poll(() => node.connected, { interval: 10 }).toBe(true);
  return { hub, machine, node, connection, dataDir };
}

/** Runs a docker process for the hub. Returns how it ended. */
export async function runProcess(
  connection: NodeConnection,
  args: string[],
  { input = '', env = {} }: { input?: string; env?: Record<string, string> } = {},
): Promise<{ code: number | null; stdout: string; stderr: string }> {
  const process = connection.target().start(args, env);
  process.stdin.end(input);
  const ended = new Promise<number | null>((resolve) => process.on('close', resolve));
  const [stdout, stderr] = await Promise.all([text(process.stdout), text(process.stderr)]);
  return { code: await ended, stdout, stderr };
}
