import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { grantFiles } from '#base/files/container-access.ts';
import type { HelperBridge } from '#services/computer-use/helper/index.ts';
import { answerManifest, answerPack, answerUnpack } from '../folders/index.ts';
import { Denied, mirrorDir } from '../guard/index.ts';
import type { HubMessage } from '../messages.ts';
import {
  deviceCheckout,
  deviceFastForward,
  deviceGitManifest,
  deviceGitPack,
  deviceManifest,
  devicePack,
  deviceWrite,
  type FolderWatcher,
  folderInfo,
  folderList,
} from '../project-folders/index.ts';
import { ContainerCalls, type ContainerServices } from './container-calls.ts';
import type { MacFiles } from './mac-files.ts';
import type { McpRelay } from './mcp-relay.ts';
import type { Answer, HubSession } from './session.ts';
import { type PublishedPorts, Tunnels } from './tunnels.ts';

const NO_HELPER = 'Auf diesem Rechner ist kein Helfer eingerichtet.';

/** The services that all connections share. */
export interface NodeServices extends ContainerServices {
  rootsFile: string;
  /** The staging folder for transfers. It must be outside the mirror folder, to which containers can write. */
  stagingRoot: string;
  watcher: FolderWatcher;
  relay: McpRelay;
  ports: PublishedPorts;
  /** Null if the machine has no native helper. */
  helper: HelperBridge | null;
  /** Null if the machine is no Mac. */
  macFiles: MacFiles | null;
}

type Sync = Extract<HubMessage, { t: 'manifest' | 'unpack' | 'pack' }>;

/** Answers the hub's requests of one connection. Requests run at the same time, and each gets exactly one answer. */
export class HubRequests {
  readonly #services: NodeServices;
  readonly #session: HubSession;
  readonly #containers: ContainerCalls;
  readonly #tunnels: Tunnels;

  constructor(services: NodeServices, session: HubSession) {
    this.#services = services;
    this.#session = session;
    this.#containers = new ContainerCalls(services, session);
    this.#tunnels = new Tunnels(services.ports, session, services.log);
  }

  /** Handles a message. Call it for each message in the order of arrival, without waiting. Never rejects. */
  async handle(message: HubMessage): Promise<void> {
    try {
      await this.#handle(message);
    } catch (error) {
      this.#services.log(error instanceof Denied ? error.message : `Fehler: ${errorText(error)}`);
    }
  }

  #handle(message: HubMessage): Promise<void> | void {
    const { hubFolder, relay, rootsFile, watcher } = this.#services;
    const answer = (work: () => Answer | null | Promise<Answer | null>) => this.#answer(message, work);
    switch (message.t) {
      case 'welcome':
        return hubFolder.welcome(message.dataDir, message.server);
      case 'docker':
        return answer(() => this.#containers.run(message));
      case 'start':
        return this.#containers.start(message);
      case 'in':
      case 'signal':
        return this.#containers.input(message);
      case 'in-end':
        return this.#containers.input({ t: 'in-end', id: message.id });
      case 'tcp-open':
        return this.#tunnels.open(message.id, message.port);
      case 'tcp-data':
        return this.#tunnels.data(message.id, message.bytes);
      case 'tcp-close':
        return this.#tunnels.close(message.id);
      case 'http-part':
      case 'http-response':
        return relay.answer(this.#session, message);
      case 'manifest':
      case 'unpack':
      case 'pack':
        return answer(() => this.#sync(message));
      case 'folder-info':
        return answer(async () => ({ info: await folderInfo(rootsFile, message.path) }));
      case 'folder-list':
        return answer(async () => ({ list: await folderList(rootsFile, message.path) }));
      case 'mirror-manifest':
        return answer(async () => ({ ...(await deviceManifest(rootsFile, message.path)) }));
      case 'mirror-pack':
        return answer(async () => ({ bytes: await devicePack(rootsFile, message.path, message.files) }));
      case 'mirror-write':
        return answer(async () => ({ ...(await deviceWrite(rootsFile, message.path, message.entries)) }));
      case 'git-manifest':
        return answer(async () => ({ manifest: await deviceGitManifest(rootsFile, message.path) }));
      case 'git-pack':
        return answer(async () => ({ bytes: await deviceGitPack(rootsFile, message.path, message.files) }));
      case 'git-ff':
        return answer(async () => ({ ...(await deviceFastForward(rootsFile, message.path)) }));
      case 'git-checkout':
        // Copy the outcome, because its field `ok` must replace that of the answer.
        return answer(async () => ({ ...(await deviceCheckout(rootsFile, message.path, message.branch)) }));
      case 'watch':
        // Do not wait, because large folders take longer to watch than the hub waits for an answer.
        void watcher.set(message.folders);
        return answer(() => ({}));
      case 'helper-call':
        return answer(() => this.#callHelper(message));
      case 'helper-control': {
        const { action, run } = message;
        return answer(() => ({ done: this.#services.helper?.control(action, run) === true }));
      }
      case 'mac-files':
        return answer(() => this.#readMacFolder(message));
    }
  }

  /** Runs `work` and sends its answer. `work` returns null if the connection has ended meanwhile. */
  async #answer(message: HubMessage, work: () => Answer | null | Promise<Answer | null>): Promise<void> {
    const id = 'id' in message ? message.id : '';
    try {
      const answer = await work();
      if (answer) this.#session.answer(id, answer);
    } catch (error) {
      if (error instanceof Denied) this.#services.log(error.message);
      this.#session.refuse(id, error);
    }
  }

  async #sync(message: Sync): Promise<Answer | null> {
    const { hubFolder, stagingRoot, log } = this.#services;
    await hubFolder.settled();
    if (!this.#session.isOpen) return null;
    const folder = mirrorDir(hubFolder.mirror, message.folder);
    switch (message.t) {
      case 'manifest':
        return { ...(await answerManifest(folder)) };
      case 'pack':
        return { bytes: await answerPack(folder, message.files, stagingRoot) };
      case 'unpack': {
        // Start from the mirror folder, so that no link on the path is followed.
        const grant = (names: string[]) =>
          grantFiles(
            folder.anchor,
            names.map((name) => join(...folder.rel, name)),
            log,
          );
        return { ...(await answerUnpack(folder, message, stagingRoot, grant)) };
      }
    }
  }

  async #callHelper({ tool, args, timeout }: Extract<HubMessage, { t: 'helper-call' }>): Promise<Answer> {
    const { helper } = this.#services;
    if (!helper) return { content: [{ type: 'text', text: NO_HELPER }], isError: true };
    return { ...(await helper.call(tool, args, timeout)) };
  }

  async #readMacFolder(message: Extract<HubMessage, { t: 'mac-files' }>): Promise<Answer> {
    const { macFiles } = this.#services;
    if (!macFiles) throw new Error('Dieser Knoten ist kein Mac.');
    const answer = await macFiles.handle(message);
    if (answer.state !== 'file') return { ...answer };
    const { content, ...fields } = answer;
    return { ...fields, bytes: content };
  }
}
