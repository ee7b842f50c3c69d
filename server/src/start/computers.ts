import type { Server } from 'node:http';
import { join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { listOf, parseJson, textOf } from '@norv/shared/json';
import { accentColor } from '@norv/shared/mascots/mascots';
import { grantContainerAccess } from '#base/files/container-access.ts';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { createAgentServer } from '#http/server.ts';
import { jobsWithPage } from '#services/computers/browser-tools/needed-page.ts';
import { tellOfNewBrowser } from '#services/computers/browser-tools/obstacle.ts';
import { bridgeAddress } from '#services/computers/host-gateway.ts';
import { ComputerDispatcher } from '#services/computers/index.ts';
import { instanceId } from '#services/computers/instance.ts';
import { insideKey, keyAgent, keyRound, keyUser } from '#services/computers/keys.ts';
import { ComputerManager } from '#services/computers/manager/index.ts';
import type { SharedComputerConfig } from '#services/computers/manager/types.ts';
import { removeDownloads } from '#services/config/folders.ts';
import { outsideRoot, privateDir, workRoots } from '#services/config/layout.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import { personParts } from '#services/projects/protected.ts';
import type { ComputerSettings, Settings } from './env.ts';
import { runSteps } from './steps.ts';

/** The listener on Docker's bridge, if the daemon has one. */
let bridgeServer: Server | undefined;

/**
 * Gives the engine its computer manager, unless computers are switched off. Docker is first accessed by `init`, after
 * the port was opened: a daemon that cannot start must not end the runs of the one that uses the port.
 */
export function addComputers(engine: Engine, { computers, dataDir, port, runtime }: Settings): void {
  if (!computers) return;
  const { config, projects, store } = engine;
  const { image, extraArgs, hostGateway, passThrough, listensOnBridge } = computers;
  const base = sharedConfig(engine, computers, instanceId(dataDir));
  const emit: Engine['emit'] = (event) => engine.emit(event);
  /** While this machine has no Docker, computers are still available if a node is connected. */
  const emitLocal: Engine['emit'] = (event) => {
    const isAvailability = event.type === 'computer.availability';
    emit(isAvailability ? { ...event, available: engine.computer?.available ?? event.available } : event);
  };

  const local: ComputerManager = new ComputerManager(
    {
      ...base,
      image,
      extraArgs,
      hostGateway,
      passThrough,
      async prepareFolders(folders) {
        projects.createHooksFolders();
        await grantContainerAccess(folders);
      },
      sharedReadFolder: (key) => config.keyReadRoot(key),
      personParts,
      macFolders: (key) => engine.macFoldersFor(key),
      privateDir: (key) => privateDir(config.root, key),
      async prepareHost() {
        grantRoots(engine);
        if (listensOnBridge) await listenOnBridge(engine, local, port);
      },
      onInit: () => runSteps([['Computer-Status', () => printStatus(engine, local, runtime.mock)]]),
    },
    emitLocal,
  );
  engine.computer = new ComputerDispatcher({
    local,
    base,
    locationOf: (key) => store.agent(keyAgent(key))?.location ?? 'server',
    emit,
    owns: (deviceId, key) => engine.nodeOwns(deviceId, key),
  });
}

/** Clears the computers' timers and closes the listener on the bridge. Containers keep running. */
export function shutDownComputers({ computer }: Pick<Engine, 'computer'>): void {
  computer?.shutdown();
  bridgeServer?.close();
}

function sharedConfig(engine: Engine, settings: ComputerSettings, instance: string): SharedComputerConfig {
  const { config, projects, store, tasks } = engine;
  const { dockerBin, imageDir, idleMs } = settings;
  return {
    dockerBin,
    imageDir,
    idleMs,
    instance,
    workDir: (key) => config.keyWorkDir(key),
    removeDownloads: (key) => removeDownloads(config, key),
    projectsFolder: projects.root,
    extraFolders: () => projects.externalFolders(),
    identity(key) {
      const agent = store.agent(keyAgent(key));
      return agent ? { name: agent.name, role: agent.role, color: accentColor(agent.color) } : null;
    },
    keyExists: (key) => keyExists(engine, key),
    isAbandoned: (key) => isAbandoned(engine, key),
    isPageNeeded: (key) => jobsWithPage(engine, key).length > 0,
    pagesClosed: (key) => attempt('Neuer Browser', () => tellOfNewBrowser(engine, key)),
    outsideProjects: (key) => tasks.outsideProjects(key),
    outsideRunDirs: (key) => tasks.outsideRunDirs(key),
    outsideAnchors: () => [outsideRoot(config.root), projects.root],
    imageBefore: (image, deviceId) => imageBefore(store, image, deviceId),
    controller: (key) => store.readSetting(controllerSetting(key))?.value ?? null,
    saveController(key, userId) {
      skipDuringOutage(() => {
        if (userId === null) store.deleteSetting(controllerSetting(key));
        else store.writeSetting(controllerSetting(key), userId);
      });
    },
  };
}

const controllerSetting = (key: string): string => `computer-controller:${key}`;

/** Stores the current image of a machine together with the one before, and returns the latter. */
function imageBefore(store: Store, image: string, deviceId = 'local'): string | null {
  const key = `computer-images:${deviceId}`;
  const [current, before = null] = listOf(parseJson(store.readSetting(key)?.value)).map(textOf);
  if (current === image) return before;
  store.writeSetting(key, JSON.stringify(current ? [image, current] : [image]));
  return current ?? null;
}

function keyExists({ store }: Engine, key: string): boolean {
  if (store.archived(keyAgent(key))) return false;
  const round = keyRound(key);
  return round === null ? Boolean(store.user(keyUser(insideKey(key)))) : !store.chatDeleted(round);
}

/** Only for known people and rounds: another data folder's computers can lie in the same Docker. */
function isAbandoned({ store }: Engine, key: string): boolean {
  const round = keyRound(key);
  if (round !== null) return store.chatDeleted(round);
  const person = keyUser(insideKey(key));
  return store.removedUsers().some(({ id }) => id === person);
}

/**
 * Grants container access in the background. The projects are granted in a separate pass, so that only computers that
 * mount them wait for it.
 */
function grantRoots(engine: Engine): void {
  void grantContainerAccess([
    ...workRoots(engine.config.root),
    join(engine.daemonOptions.dataDir, 'private'),
  ]);
  void grantContainerAccess(trustedRoots(engine));
}

/**
 * Opens another listener on Docker's bridge. On Linux, the host's name inside a container leads there, and a listener
 * on 127.0.0.1 is not reachable.
 */
async function listenOnBridge(engine: Engine, manager: ComputerManager, port: number): Promise<void> {
  const address = await bridgeAddress((args) => manager.docker(args));
  if (!address) return;
  const server = createAgentServer(engine);
  bridgeServer = server;
  await new Promise<void>((resolve) => {
    server.on('error', (error) => {
      // If Docker runs in a virtual machine or elsewhere, its bridge is not an address of this machine.
      if (errorCode(error) !== 'EADDRNOTAVAIL') {
        console.warn(`[norvd] Container erreichen norvd nicht über ${address}:${port}: ${error.message}`);
      }
      resolve();
    });
    server.listen(port, address, resolve);
  });
}

async function printStatus(engine: Engine, manager: ComputerManager, isMock: boolean): Promise<void> {
  const detail = (text: string | null) => (text ? ` — ${text}` : '');
  const { available, hint } = manager.status();
  const state = available ? 'verfügbar' : 'nicht verfügbar';
  console.log(`[norvd] Computer: ${state}${detail(hint)} · Instanz ${manager.instance}`);

  const { location, reason } = engine.claudeLocation();
  const place = location === 'container' ? 'im Agent-Container' : 'auf dem Host';
  if (!isMock) console.log(`[norvd] Claude-CLI läuft ${place}${detail(reason)}`);
  if (!available) return;

  for (const { id, version, login } of await engine.harness.status(true)) {
    if (id === 'claude') continue;
    const signedIn = login ? `angemeldet (${login})` : 'nicht angemeldet';
    console.log(`[norvd] ${id}: ${version ?? 'nicht im Image'} · ${signedIn}`);
  }
}
