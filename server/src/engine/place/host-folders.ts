import type { MacDownloadsSettings, MacFolderSetting } from '@norv/shared/records/settings';
import { OWNER_ID } from '@norv/shared/team/people';
import { joinNames } from '@norv/shared/text';
import { isOutsideKey, ownerKey } from '#services/computers/keys.ts';
import {
  MAC_FOLDERS,
  MAC_WAITING_DETAIL,
  type MacFolderDef,
  type MacFolderId,
  type MacFolderProbe,
  macDownloadsState,
  macFolderEnabled,
  macFolderOkKey,
  macFolderReadableByNorvd,
  macFolderState,
  macFoldersAvailable,
} from '#services/computers/mac-folders.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import type { Engine } from '../index.ts';
import type { MacFilesNodes } from '../types.ts';
import { ownsDevice } from './ownership.ts';

type HostFoldersEngine = Pick<Engine, 'store' | 'computer' | 'macFoldersEnv' | 'now' | 'emit'>;

export type HostFolder = MacFolderDef & { host: string };

type NodeAnswer = 'ok' | 'waiting' | 'denied';

/** How long the result of a probe is valid. */
const FRESH_MS = 5 * 60_000;

/**
 * The folders of the Mac that the owner's agents may read. macOS asks the person for permission at the first access and
 * blocks the access until they answer. A folder is therefore probed in the background and mounted only after it was
 * read once.
 */
export class HostFolders {
  readonly #engine: HostFoldersEngine;
  /** Whether the daemon itself can read a folder; null while macOS is asking the person. */
  readonly #readable: (folder: string) => Promise<boolean | null>;
  readonly #probes = new Map<MacFolderId, MacFolderProbe & { at: number; host: string }>();
  #probing: Promise<void> | null = null;
  /** The latest answer of a connected Mac, by device and folder. */
  readonly #answers = new Map<string, NodeAnswer>();
  #published = '[]';

  constructor(
    engine: HostFoldersEngine,
    readable: (folder: string) => Promise<boolean | null> = (folder) => macFolderReadableByNorvd(folder),
  ) {
    this.#engine = engine;
    this.#readable = readable;
  }

  /** The folders available to this computer. Only computers that work for the owner alone get any. */
  offered(key: string): HostFolder[] {
    return isOwnersComputer(key) ? this.#localFolders() : [];
  }

  /** The folders to mount, according to the latest probes. Starts new probes in the background for outdated ones. */
  mounted(key: string): { id: MacFolderId; host: string; mount: string }[] {
    const folders = this.offered(key).filter(({ id }) => this.#enabled(id));
    const due = folders.filter((folder) => {
      const probe = this.#probeOf(folder);
      return !probe || this.#engine.now().getTime() - probe.at > FRESH_MS;
    });
    if (due.length) void this.#probe(due);
    return folders
      .filter((folder) => this.#allowed(folder))
      .map(({ id, host, mount }) => ({ id, host, mount }));
  }

  /** The owner's connected Macs that read their folders for the agent on this computer. Null if there is none. */
  filesNodes(key: string): MacFilesNodes | null {
    const [first, ...others] = isOwnersComputer(key) ? this.#nodes() : [];
    if (!first) return null;
    const on = MAC_FOLDERS.filter(({ id }) => this.#enabled(id));
    const off = MAC_FOLDERS.filter((folder) => !on.includes(folder));
    return {
      nodes: [first, ...others],
      folders: on.map(({ id, label }) => ({ id, label })),
      off: off.map(({ label }) => label),
    };
  }

  nodeAnswered(deviceId: string, folderId: string, answer: NodeAnswer): void {
    const key = `${deviceId}:${folderId}`;
    if (this.#answers.get(key) === answer) return;
    this.#answers.set(key, answer);
    this.macNodeChanged();
  }

  /** Call when a node connects, disconnects or gives another answer. Emits an event if the settings changed. */
  macNodeChanged(): void {
    if (this.#localFolders().length) return;
    const connected = this.#nodes().map(({ deviceId }) => `${deviceId}:`);
    for (const key of this.#answers.keys()) {
      if (!connected.some((device) => key.startsWith(device))) this.#answers.delete(key);
    }
    const macFolders = this.now();
    const text = JSON.stringify(macFolders);
    if (text === this.#published) return;
    this.#published = text;
    this.#engine.emit({ type: 'macFolders.updated', macFolders });
  }

  /** The state of all folders, as the settings show it. */
  now(): MacFolderSetting[] {
    const nodes = this.#nodes();
    if (nodes.length > 0) return MAC_FOLDERS.map((folder) => this.#throughNodes(folder, nodes));
    return this.#localFolders().map((folder) => {
      const { host: _host, ...state } = macFolderState(
        this.#engine.store,
        folder,
        this.#probeOf(folder),
        folder.host,
      );
      return state;
    });
  }

  /** The state of the downloads folder in the format that older clients expect. */
  downloadsNow(): MacDownloadsSettings {
    const downloads = this.#downloads();
    const {
      folder: _folder,
      waiting: _waiting,
      ...state
    } = macDownloadsState(
      this.#engine.store,
      downloads ? this.#probeOf(downloads) : null,
      downloads?.host ?? null,
    );
    return state;
  }

  /** Probes all enabled folders in the background. An event reports the result. */
  probeAll(): void {
    this.#probeEnabled(this.#localFolders());
  }

  probeDownloads(): void {
    const downloads = this.#downloads();
    if (downloads) this.#probeEnabled([downloads]);
  }

  #probeEnabled(folders: HostFolder[]): void {
    const enabled = folders.filter(({ id }) => this.#enabled(id));
    if (enabled.length) void this.#probe(enabled);
  }

  #localFolders(): HostFolder[] {
    return macFoldersAvailable(this.#engine.macFoldersEnv);
  }

  #downloads(): HostFolder | undefined {
    return this.#localFolders().find(({ id }) => id === 'downloads');
  }

  #enabled(id: MacFolderId): boolean {
    return macFolderEnabled(this.#engine.store, id);
  }

  #nodes(): NodeConnection[] {
    // The folders of connected Macs are used only if this machine has none of its own.
    if (this.#localFolders().length) return [];
    const owns = (device: string) => ownsDevice(this.#engine, device, OWNER_ID);
    return (this.#engine.computer?.macFilesNodes(owns) ?? []).filter(({ closed }) => !closed);
  }

  #throughNodes({ id, label }: MacFolderDef, nodes: readonly NodeConnection[]): MacFolderSetting {
    const enabled = this.#enabled(id);
    const answers = enabled
      ? nodes.map(({ deviceId }) => this.#answers.get(`${deviceId}:${id}`))
      : [undefined];
    const problem = answers.find((answer) => answer === 'waiting' || answer === 'denied');
    return {
      id,
      label,
      mount: '',
      enabled,
      available: true,
      readable: problem ? false : answers.every((answer) => answer === 'ok') || null,
      ...(problem === 'waiting' && { waiting: true }),
      ...(problem === 'denied' && { hint: deniedHint(label) }),
      via: 'node',
      device: joinNames(nodes.map(({ hello }) => hello.name)),
    };
  }

  /** The folder's latest probe; null if the folder's path has changed since. */
  #probeOf({ id, host }: HostFolder) {
    const probe = this.#probes.get(id);
    return probe?.host === host ? probe : null;
  }

  /** Whether to mount the folder. While macOS is asking, and after a restart, the last conclusive probe decides. */
  #allowed(folder: HostFolder): boolean {
    const probe = this.#probeOf(folder);
    if (probe && !probe.waiting) return probe.readable;
    return this.#engine.store.readSetting(macFolderOkKey(folder.id))?.value === folder.host;
  }

  /**
   * Probes the folders, unless a probe is already running. Folders that the running one leaves out stay outdated, so the
   * next call probes them.
   */
  #probe(folders: HostFolder[]): Promise<void> {
    this.#probing ??= this.#runProbes(folders)
      .catch((error) => console.warn('[norvd] Mac-Ordner ließen sich nicht prüfen', error))
      .finally(() => {
        this.#probing = null;
      });
    return this.#probing;
  }

  /** Probes the folders and stores all results together, so that the mounts change at most once. */
  async #runProbes(folders: HostFolder[]): Promise<void> {
    const results = await Promise.all(
      folders.map(async (folder) => ({ folder, probe: await this.#probeFolder(folder) })),
    );
    const at = this.#engine.now().getTime();
    let changed = false;
    for (const { folder, probe } of results) {
      if (!probe) continue;
      changed = true;
      this.#probes.set(folder.id, { ...probe, at, host: folder.host });
      if (probe.waiting) continue;
      this.#engine.store.writeSetting(macFolderOkKey(folder.id), probe.readable ? folder.host : '');
    }
    if (!changed) return;
    this.#engine.emit({ type: 'macFolders.updated', macFolders: this.now() });
    if (folders.some(({ id }) => id === 'downloads')) {
      this.#engine.emit({ type: 'macDownloads.updated', macDownloads: this.downloadsNow() });
    }
  }

  /** Tries to read the folder from the daemon and then from a container. Null if the container gave no result. */
  async #probeFolder({ id, host }: HostFolder): Promise<MacFolderProbe | null> {
    const readable = await this.#readable(host);
    if (readable === null) return { readable: false, waiting: true, detail: MAC_WAITING_DETAIL };
    if (!readable) return { readable: false };
    return (await this.#engine.computer?.local.probeReadable(host, undefined, id)) ?? null;
  }
}

/** Whether the computer works for the owner alone: not for members, rounds or external runs. */
function isOwnersComputer(key: string): boolean {
  return ownerKey(key) && !isOutsideKey(key);
}

function deniedHint(label: string): string {
  return `macOS hat Norv den Zugriff verweigert. Erlaube ihn unter Systemeinstellungen › Datenschutz & Sicherheit › Dateien und Ordner › Norv (${label}) — läuft der Knoten im Terminal statt in der Norvd-App, dort beim Terminal.`;
}
