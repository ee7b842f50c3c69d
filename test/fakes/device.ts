import { setImmediate } from 'node:timers/promises';
import type { Manifest } from '../../server/src/services/node/folders/index.ts';
import * as device from '../../server/src/services/node/project-folders/index.ts';

/**
 * A person's computer with project folders, as the hub sees it. The device's real functions answer, and every question
 * and answer travels as JSON. Their home folder is that of the test's process, so stub `HOME`.
 */
export class FakeDevice implements device.FolderRequests {
  readonly deviceId: string;
  readonly hello = { name: 'MacBook', folders: true, mirror: true };
  /** True while the device is away. */
  closed = false;
  /** Runs before each request. It may change files, go offline or throw. */
  beforeRequest: ((request: keyof device.FolderRequests) => unknown) | null = null;
  /** The requests so far. */
  readonly requests: string[] = [];
  /** The folders that the hub has asked the device to watch. */
  watched: readonly string[] = [];
  readonly #rootsFile: string;
  #watcher: device.FolderWatcher | null = null;

  constructor(rootsFile: string, deviceId = 'dev_mac') {
    this.#rootsFile = rootsFile;
    this.deviceId = deviceId;
  }

  close(): void {
    this.closed = true;
  }

  /** Really watches the folders from the next `watch` on. Call the returned function at the end. */
  reportChanges(onChange: (folder: string, isOngoing?: boolean) => void): () => void {
    const watcher = new device.FolderWatcher(this.#rootsFile, onChange);
    this.#watcher = watcher;
    return () => watcher.close();
  }

  async macFiles(): Promise<never> {
    throw new Error('Dieses Gerät zeigt keine Ordner.');
  }

  folderInfo(path: string): Promise<device.FolderInfo> {
    return this.#ask('folderInfo', () => device.folderInfo(this.#rootsFile, path));
  }

  folderList(path: string | null): Promise<device.FolderList> {
    return this.#ask('folderList', () => device.folderList(this.#rootsFile, path));
  }

  async mirrorManifest(path: string): Promise<Omit<device.DeviceManifest, 'path'>> {
    const {
      path: _path,
      files,
      ...answer
    } = await this.#ask('mirrorManifest', () => device.deviceManifest(this.#rootsFile, path));
    return { ...answer, files: Object.setPrototypeOf(files, null) };
  }

  mirrorPack(path: string, files: readonly string[]): Promise<Buffer> {
    return this.#askForBytes('mirrorPack', () => device.devicePack(this.#rootsFile, path, overJson(files)));
  }

  mirrorWrite(path: string, entries: readonly device.WriteEntry[]): Promise<device.WriteResult> {
    return this.#ask('mirrorWrite', () => device.deviceWrite(this.#rootsFile, path, overJson(entries)));
  }

  async gitManifest(path: string): Promise<Manifest> {
    const files = await this.#ask('gitManifest', () => device.deviceGitManifest(this.#rootsFile, path));
    return Object.setPrototypeOf(files, null);
  }

  gitPack(path: string, files: readonly string[]): Promise<Buffer> {
    return this.#askForBytes('gitPack', () => device.deviceGitPack(this.#rootsFile, path, overJson(files)));
  }

  gitFastForward(path: string): Promise<device.FastForward> {
    return this.#ask('gitFastForward', () => device.deviceFastForward(this.#rootsFile, path));
  }

  gitCheckout(path: string, branch: string): Promise<device.Checkout> {
    return this.#ask('gitCheckout', () => device.deviceCheckout(this.#rootsFile, path, branch));
  }

  async watch(folders: readonly string[]): Promise<void> {
    this.watched = folders;
    await this.#watcher?.set(folders);
  }

  async #ask<T>(request: keyof device.FolderRequests, answer: () => Promise<T>): Promise<T> {
    this.requests.push(request);
    await this.beforeRequest?.(request);
    if (this.closed) throw new Error('Mac-Verbindung getrennt');
    const text = JSON.stringify(await answer());
    // Answer later, as a device in another process does.
    await setImmediate();
    return JSON.parse(text);
  }

  async #askForBytes(request: keyof device.FolderRequests, answer: () => Promise<Buffer>): Promise<Buffer> {
    const b64 = await this.#ask(request, async () => (await answer()).toString('base64'));
    return Buffer.from(b64, 'base64');
  }
}

function overJson<T>(value: T): T {
  return JSON.parse(JSON.stringify(value));
}
