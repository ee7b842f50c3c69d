/**
 * The daemon's side of the connection to nodes: people's machines that lend it their Docker, folders and helper. In
 * this folder the daemon is called the hub.
 *
 * A node connects and sends a hello, and then gets a `NodeConnection`. The computer dispatcher can now place computers
 * on it, the mirrors sync its project folders, and tasks that waited for the machine start.
 *
 * Keep in mind:
 * - A `NodeConnection` has three parts: a Docker target for a computer manager of its own, a computer that agents
 *   operate, and the place of project folders.
 * - The `ComputerDispatcher` places each computer, so callers never ask where a container runs.
 * - Before a run on a node, its work folder and the projects travel there, and they come back after it. A tool of the
 *   daemon that reads the run's files, or writes some for it, needs an exchange in between: add it to
 *   `services/computers/run-files.ts`, or await `engine.computer.syncFiles(key)`.
 * - The configuration that a task's harness reads at its start and the briefings of projects never come back
 *   (`sync/hub-only.ts`).
 * - No login travels to a node. Claude runs there with a placeholder, and the node forwards its requests (`relay.ts`).
 * - `sync/` remembers the last synced files in `.tmp-node-state/`; read the top of its `index.ts` before you change the
 *   order of steps.
 * - Only files are synced, so a run enters its folder through `ENTER_FOLDER`.
 * - Build frames with `encodeFrame`, which never turns an archive into a string.
 * - `test/fakes/node.ts` is a node that a test plays by hand.
 */

import { errorText } from '@norv/shared/errors';
import type { WebSocket } from 'ws';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { tellPerson } from '#services/announce.ts';
import { decodeFrame, SHORT_FRAME } from '../frames.ts';
import { noteDocker } from '../lent-machines.ts';
import { CLOSE_BAD_HELLO, CLOSE_NO_COMPUTERS, type NodeHello, readHello } from '../messages.ts';
import { NodeConnection, SETTLED_MS } from './connection.ts';
import { relayCall } from './relay.ts';
import { fetchLeftFiles, runFilesOn } from './run-files.ts';
import { takeBack } from './take-back.ts';

const HELLO_MS = 10_000;
/** A harness gives up a tool call this long after the time limit of its card. */
const AFTER_CARD_MS = 120_000;
/** A connected machine that does not answer for this long gives way to a new connection of its device. */
const AWAKE_MS = 3_000;
/** The connections whose person has read that a second machine has the same pairing. */
const toldOfTwin = new WeakSet<NodeConnection>();

type HubEngine = Pick<
  Engine,
  | 'computer'
  | 'config'
  | 'daemonOptions'
  | 'devices'
  | 'emitMessage'
  | 'machineState'
  | 'media'
  | 'mirror'
  | 'projects'
  | 'push'
  | 'store'
  | 'tasks'
  | 'workspaceId'
>;

/**
 * Accepts the socket of a machine that wants to be a node. `deviceId` is "local" for a node on this machine.
 * `connection` is the network connection below the socket.
 */
export function acceptNode(
  engine: HubEngine,
  socket: WebSocket,
  deviceId: string,
  connection: { readonly bytesRead?: number },
): void {
  if (!engine.computer) {
    socket.close(CLOSE_NO_COMPUTERS, 'Computer abgeschaltet');
    return;
  }
  const timer = setTimeout(() => socket.close(CLOSE_BAD_HELLO, 'hello fehlt'), HELLO_MS);
  socket.once('close', () => clearTimeout(timer));
  socket.once('message', (data) => {
    clearTimeout(timer);
    const frame = Buffer.isBuffer(data) ? decodeFrame(data, SHORT_FRAME) : null;
    const hello = frame && readHello(frame);
    if (!hello) return socket.close(CLOSE_BAD_HELLO, 'hello ungültig');
    const current = hello.leaves ? null : engine.computer?.node(deviceId);
    if (!current) return accept(hello);
    const early: Buffer[] = [];
    const keep = (message: Buffer) => early.push(message);
    socket.on('message', keep);
    void current.answersWithin(AWAKE_MS).then((isAwake) => {
      socket.off('message', keep);
      if (isAwake) return refuseTwin(engine, socket, current);
      if (socket.readyState !== socket.OPEN) return;
      accept(hello);
      for (const message of early) socket.emit('message', message, true);
    });
  });

  function accept(hello: NodeHello): void {
    // The device may also have been revoked after its connection was accepted, when there was no node to close yet.
    const isRevoked = engine.machineState(deviceId) === 'gone';
    const isLeaving = isRevoked || hello.leaves;
    const node = new NodeConnection(socket, {
      ...{ deviceId, hello, dataDir: engine.daemonOptions.dataDir, serverId: engine.workspaceId },
      bytesRead: () => connection.bytesRead ?? 0,
      isProtected: (path) => engine.projects.protected(path) !== null,
      runFiles: runFilesOn(engine, deviceId),
      relay: (call, signal, answer) => {
        if (isLeaving)
          return answer({ t: 'http-response', status: 403, headers: {}, bytes: Buffer.alloc(0) });
        const { selfUrl, waitMs } = engine.daemonOptions;
        const options = { signal, answer, inParts: hello.httpParts };
        return relayCall(call, { selfUrl, timeoutMs: waitMs + AFTER_CARD_MS }, options);
      },
    });
    if (isLeaving) return void takeBack(engine, node, isRevoked);
    try {
      signIn(engine, node);
    } catch (error) {
      // This happens for example when the disk is full. The node will connect again.
      console.warn('[norvd] Knoten nicht angenommen', errorText(error));
      node.close();
    }
  }
}

/**
 * Refuses a second machine with the same pairing, as after the move to a new Mac while the old one is still on. Both would
 * end each other's connection every second, and the mirrors would take turns between their folders.
 */
function refuseTwin(engine: HubEngine, socket: WebSocket, current: NodeConnection): void {
  const { deviceId, hello } = current;
  socket.close(CLOSE_BAD_HELLO, 'Ein anderer Rechner ist mit derselben Kopplung verbunden');
  const person = engine.store.deviceUser(deviceId);
  if (person === null || toldOfTwin.has(current)) return;
  const text = `Zwei Rechner melden sich mit derselben Kopplung als „${hello.name}“ an, etwa nach dem Umzug auf einen neuen. Verbunden ist nur der, der zuerst da war, und nur seine Ordner werden abgeglichen. Beende Norvd auf dem alten.`;
  skipDuringOutage(() => {
    tellPerson(engine, person, text);
    toldOfTwin.add(current);
  });
}

function signIn(engine: HubEngine, node: NodeConnection): void {
  const { computer, mirror, store, tasks } = engine;
  const { deviceId, hello } = node;
  const { name, platform, version } = hello;
  computer?.signInNode(node);

  node.on('folder-changed', (path, isOngoing) => mirror.macChanged(deviceId, path, isOngoing));
  mirror
    .nodeConnected(node)
    .catch((error) => console.warn('[norvd] Spiegel beim Verbinden', errorText(error)));

  skipDuringOutage(() => store.audit('system', 'node.connected', deviceId, { name, platform, version }));
  console.log(`[norvd] Knoten verbunden: ${name} (${platform}, ${version})`);
  node.once('closed', () => {
    skipDuringOutage(() => store.audit('system', 'node.disconnected', deviceId, { name }));
    console.log(`[norvd] Knoten getrennt: ${name}`);
    mirror.nodeGone(deviceId);
  });

  if (hello.docker) noteDocker(store, deviceId, true);
  node.on('docker', (isAvailable) => {
    if (isAvailable) skipDuringOutage(() => noteDocker(store, deviceId, true));
    // A machine hands out its files only after its Docker has answered.
    if (isAvailable && node.isSettled) void onSettled();
    else tasks.resumeWaitingForMachines();
  });
  const onSettled = async () => {
    // Docker may need a moment after the start of the machine.
    skipDuringOutage(() => noteDocker(store, deviceId, hello.docker));
    await fetchLeftFiles(engine, node);
    tasks.resumeWaitingForMachines();
    await engine.media.recoverOutputs();
  };
  const timer = setTimeout(() => void onSettled(), SETTLED_MS).unref();
  node.once('closed', () => clearTimeout(timer));
}
