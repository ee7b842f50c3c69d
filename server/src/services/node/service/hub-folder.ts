import { isAbsolute, join, resolve } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { textOf } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import type { Mirror } from '../guard/index.ts';
import type { Log } from './log.ts';
import { useMirrorOf } from './mirror-owner.ts';
import type { PinStore } from './pin.ts';

const SERVER_ID = /^[\w-]{1,80}$/;

export interface HubFolderOptions {
  /** The node's folder with the copies of the hub's folders. */
  mirror: string;
  pin: PinStore;
  log: Log;
  /** Removes the containers of an earlier pairing. Returns false if docker did not answer. */
  removeOldContainers(): Promise<boolean>;
}

/**
 * Stores the path of the hub's data folder, which must contain every folder that the hub names.
 *
 * The first welcome message of a pairing sets the path for good. The mounted folders lie side by side in that data
 * folder, but with another data folder, one of them could contain another. A hub that names a different data folder
 * therefore gets no access to folders until it is paired again.
 */
export class HubFolder {
  readonly #options: HubFolderOptions;
  #dataDir: string | null = null;
  #server = '';
  /** A data folder that is not accepted yet, because docker has not answered about old containers. */
  #waiting: string | null = null;
  /** Applies the welcome messages one after the other. */
  #chain: Promise<void> = Promise.resolve();
  #isStopped = false;

  constructor(options: HubFolderOptions) {
    this.#options = options;
  }

  get mirror(): Mirror {
    return { folder: this.#options.mirror, dataDir: this.#dataDir };
  }

  /** Resolves when all welcome messages so far have been applied. Wait for it before using `mirror`. */
  settled(): Promise<void> {
    return this.#chain;
  }

  /** Applies the data folder of a welcome message, after the earlier ones. */
  welcome(given: unknown, server: unknown): void {
    const text = textOf(given);
    this.#append(async () => {
      this.#waiting = null;
      this.#server = textOf(server);
      if (isAbsolute(text) && !text.includes('\0')) return await this.#apply(resolve(text));
      this.#dataDir = null;
      const shown = cut(text, 200);
      this.#options.log(`verbunden · Datenordner des Hubs ungültig (${shown}) — keine Ordner`);
    });
  }

  /** Tries again to accept a waiting data folder. Call it after docker has answered. */
  retry(): void {
    const dataDir = this.#waiting;
    if (dataDir === null) return;
    this.#waiting = null;
    this.#append(() => this.#apply(dataDir));
  }

  /** Call when the connection has ended. The next connection sends its own welcome message. */
  disconnected(): void {
    this.#waiting = null;
  }

  /** Resolves when no welcome message is being applied any more. */
  stop(): Promise<void> {
    this.#isStopped = true;
    this.#waiting = null;
    return this.#chain;
  }

  #append(step: () => Promise<void>): void {
    this.#chain = this.#chain.then(step).catch((error) => {
      this.#dataDir = null;
      const reason = cut(errorText(error), 160);
      this.#options.log(
        `vom Knoten abgelehnt: Datenordner ließ sich nicht festhalten (${reason}) — keine Ordner`,
      );
    });
  }

  async #apply(dataDir: string): Promise<void> {
    if (this.#isStopped) return;
    const { mirror, pin, log, removeOldContainers } = this.#options;
    this.#dataDir = null;
    const pinned = pin.read();
    const isNewPairing = typeof pinned !== 'object';
    if (!isNewPairing) {
      if (pinned.locked || pinned.dataDir !== dataDir) {
        if (!pinned.locked) pin.write({ ...pinned, locked: true });
        log(
          `vom Knoten abgelehnt: anderer Datenordner als beim ersten Verbinden (${cut(dataDir, 200)} statt ${cut(pinned.dataDir, 200)}) — keine Ordner und keine Einhängungen, bis dieser Mac neu gekoppelt wird`,
        );
        return;
      }
    } else {
      if (pinned === 'broken') {
        log(
          'Merker des Datenordners unlesbar — wird neu angelegt, sobald die älteren Container geprüft sind',
        );
      }
      const isClean = await removeOldContainers();
      if (this.#isStopped) return;
      if (!isClean) {
        this.#waiting = dataDir;
        log(
          'vom Knoten abgelehnt: ältere Container nicht prüfbar — keine Ordner; neuer Versuch bei der nächsten Docker-Prüfung',
        );
        return;
      }
    }
    if (SERVER_ID.test(this.#server)) useMirrorOf(this.#server, mirror, isNewPairing);
    // The pin is written last, so that the pairing still counts as new after a kill.
    if (isNewPairing) pin.write({ dataDir, locked: false });
    this.#dataDir = dataDir;
    log(`verbunden · Arbeitsordner des Hubs gespiegelt unter ${join(mirror, dataDir)}`);
  }
}
