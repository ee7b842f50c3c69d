/** Connects a hub to a fake node over a real socket. */

import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { WebSocketServer } from 'ws';
import { FakeNode } from '../../../../../test/fakes/node.ts';
import { decodeFrame } from '../frames.ts';
import { readHello } from '../messages.ts';
import { NodeConnection, type NodeConnectionOptions } from './connection.ts';

/**
 * What a test gets to work with: the hub's data folder, one folder inside it, and a way to connect
 * a node as often as needed.
 */
export interface NodeScene {
  dataDir: string;
  /** A folder of the hub that is synced with the node. */
  folder: string;
  /** Connects the node. A later call reconnects it with the same files. */
  connect(hello?: Record<string, unknown>): Promise<{ node: FakeNode; connection: NodeConnection }>;
}

/**
 * Call it inside a test, since the cleanup is registered with onTestFinished. The options apply to
 * each connection of the scene.
 */
export async function nodeScene(options: Partial<NodeConnectionOptions> = {}): Promise<NodeScene> {
  // The temporary folder can be a symbolic link, as on macOS. Resolving it keeps paths comparable
  // with those that other code has resolved.
  const top = realpathSync(mkdtempSync(join(tmpdir(), 'norv-hub-')));
  const dataDir = join(top, 'data');
  const folder = join(dataDir, 'projects');
  mkdirSync(folder, { recursive: true });
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', maxPayload: 512 * 1024 * 1024 });
  // Port 0 lets the system choose a free port, which address() can tell only once the server
  // listens.
  await once(server, 'listening');
  onTestFinished(() => {
    // Closing a WebSocketServer doesn't end its open connections, so they are cut first.
    for (const client of server.clients) client.terminate();
    server.close();
    rmSync(top, { recursive: true, force: true });
  });
  return {
    dataDir,
    folder,
    async connect(hello) {
      const { port } = server.address() as AddressInfo;
      const node = new FakeNode(`ws://127.0.0.1:${port}`, join(top, 'node'), { hello });
      // Takes the next connection to arrive, so wait for one connect before calling the next.
      const [socket, request] = await once(server, 'connection');
      const [data] = await once(socket, 'message');
      const frame = decodeFrame(data);
      const read = frame && readHello(frame);
      if (!read) throw new Error('The node sent no hello');
      // The scene's options are spread last and win over the defaults: with { deviceId: 'dev_2' },
      // the connection isn't dev_1.
      const connection = new NodeConnection(socket, {
        ...{ deviceId: 'dev_1', hello: read, dataDir, relay: () => {}, isProtected: () => false },
        bytesRead: () => request.socket.bytesRead,
        ...options,
      });
      onTestFinished(() => connection.close());
      return { node, connection };
    },
  };
}

/** Runs a command on the node with synced folders, and returns its exit code and error output. */
export async function runOn(
  connection: NodeConnection,
  folders: string[],
  runId?: string,
): Promise<{ code: number | null; stderr: string; error?: string }> {
  const process = connection.target().start(['exec', 'x'], {}, { folder: folders, runId });
  let stderr = '';
  let error: string | undefined;
  process.stderr.on('data', (chunk) => {
    stderr += chunk;
  });
  // Unread output would keep the stream paused, and the process might never close.
  process.stdout.resume();
  // Without a listener, an error event would throw. Here it is kept for the result, which still
  // waits for the close.
  process.on('error', ({ message }) => {
    error = message;
  });
  const code = await new Promise<number | null>((resolve) => process.on('close', resolve));
  // The error key is absent if nothing failed, as in { code: 0, stderr: '' }.
  return { code, stderr, ...(error !== undefined && { error }) };
}

export function write(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/**
 * Returns null if the file can't be read, so a test can compare a missing file like any other
 * content.
 */
export function read(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return null;
  }
}
