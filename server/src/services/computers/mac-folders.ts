/** The folders of a Mac that agents may read: the owner's settings, and whether the folders are readable. */

import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import type { MacDownloadsSettings, MacFolderSetting } from '@norv/shared/records/settings';
import { withTimeout } from '#base/async/with-timeout.ts';
import { HttpError } from '#base/http-error.ts';
import { type Mode, mode } from '#base/mode.ts';
import type { Unchecked } from '#base/unchecked.ts';

export type MacFolderId = MacFolderSetting['id'];

export interface MacFolderDef {
  id: MacFolderId;
  /** The path in the Mac's home folder. */
  sub: string;
  /** The path in the agents' containers, where the folder is read-only. */
  mount: string;
  /** The German name, for the interface and for prompts. */
  label: string;
}

export const MAC_FOLDERS: readonly MacFolderDef[] = [
  { id: 'downloads', sub: 'Downloads', mount: '/home/norv/Mac-Downloads', label: 'Downloads' },
  { id: 'documents', sub: 'Documents', mount: '/home/norv/Mac-Dokumente', label: 'Dokumente' },
  { id: 'desktop', sub: 'Desktop', mount: '/home/norv/Mac-Schreibtisch', label: 'Schreibtisch' },
];

/**
 * Finds paths into these folders in a tool call, including patterns such as `Mac-D*` that a shell expands. A false
 * match only costs an approval card.
 */
export const MAC_FOLDER_PATH = new RegExp(`Mac-[${mountLetters()}*?[{]`);

/** The setting with the path of Downloads when it was last readable. */
const MAC_DOWNLOADS_OK_KEY = 'settings:mac-downloads-ok';

export const MAC_WAITING_DETAIL =
  'Docker wartet auf die Erlaubnis von macOS für den Ordner — schau, ob eine Abfrage offen ist.';

/** Replaces the machine's own values in tests. */
export interface MacFoldersEnv {
  platform?: NodeJS.Platform;
  home?: string;
  mode?: Mode;
}

/** The part of the store that reading needs. */
interface KeyReader {
  readSetting(key: string): { value: string | null } | null;
}

interface KeyWriter {
  writeSetting(key: string, value: string): void;
  audit(actor: string, action: string, object: string | null, data: object): void;
}

export interface MacFolderProbe {
  readable: boolean;
  /** macOS is still waiting for the person to allow or deny access. */
  waiting?: boolean;
  detail?: string;
}

/** The folder's path on this Mac. Null if the folder does not exist, or if this is not a personal Mac. */
function macFolderHost(env: MacFoldersEnv, folder: MacFolderDef): string | null {
  if ((env.platform ?? process.platform) !== 'darwin' || (env.mode ?? mode()) !== 'local') return null;
  const path = join(env.home ?? homedir(), folder.sub);
  return existsSync(path) ? path : null;
}

export function macFoldersAvailable(env: MacFoldersEnv = {}): (MacFolderDef & { host: string })[] {
  return MAC_FOLDERS.flatMap((folder) => {
    const host = macFolderHost(env, folder);
    return host ? [{ ...folder, host }] : [];
  });
}

function macDownloadsFolder(env: MacFoldersEnv = {}): string | null {
  return macFoldersAvailable(env).find((folder) => folder.id === 'downloads')?.host ?? null;
}

/** The owner's setting for the folder. On unless it was turned off. */
export function macFolderEnabled(store: KeyReader, id: MacFolderId): boolean {
  return fields(parseJson(store.readSetting(switchKey(id))?.value)).enabled !== false;
}

/**
 * The setting with the folder's path when it was last readable. With it, containers can mount the folder right after
 * a restart.
 */
export function macFolderOkKey(id: MacFolderId): string {
  return id === 'downloads' ? MAC_DOWNLOADS_OK_KEY : `settings:mac-folder-ok:${id}`;
}

const pendingReads = new Map<string, Promise<boolean>>();

/**
 * Whether the daemon itself can read the folder. Null means that macOS may still be asking the person. Such a read
 * hangs and blocks a thread, so there is at most one per folder.
 */
export async function macFolderReadableByNorvd(
  folder: string,
  ms = 3000,
  list: (folder: string) => Promise<unknown> = readdir,
): Promise<boolean | null> {
  let read = pendingReads.get(folder);
  if (!read) {
    read = list(folder)
      .then(
        () => true,
        () => false,
      )
      .finally(() => pendingReads.delete(folder));
    pendingReads.set(folder, read);
  }
  return (await withTimeout(ms, read)) ?? null;
}

/** The folder's state for the settings page. `host` is its path on this Mac. */
export function macFolderState(
  store: KeyReader,
  folder: MacFolderDef,
  probe: MacFolderProbe | null,
  host: string | null,
): MacFolderSetting & { host: string | null } {
  const { id, label, mount } = folder;
  const enabled = macFolderEnabled(store, id);
  const readable = host !== null && enabled ? (probe?.readable ?? null) : null;
  return {
    id,
    label,
    mount,
    enabled,
    available: host !== null,
    readable,
    ...(readable === false && { hint: probe?.detail ?? unreadableHint(label) }),
    ...(readable === false && probe?.waiting && { waiting: true }),
    host,
  };
}

/** The state of Downloads alone, in the form that older clients expect. */
export function macDownloadsState(
  store: KeyReader,
  probe: MacFolderProbe | null,
  folder: string | null = macDownloadsFolder(),
): MacDownloadsSettings & { waiting?: true; folder: string | null } {
  const {
    id: _id,
    label: _label,
    mount: _mount,
    host,
    ...state
  } = macFolderState(store, folderById('downloads'), probe, folder);
  return { ...state, folder: host };
}

/** Turns a folder on or off, and returns the new value. */
export function updateMacFolder(
  store: KeyWriter,
  change: Unchecked<Pick<MacFolderSetting, 'id' | 'enabled'>>,
): boolean {
  const { enabled } = change;
  const id = folderById(change.id).id;
  if (typeof enabled !== 'boolean') throw new HttpError(400, 'enabled muss ein Wahrheitswert sein');
  store.writeSetting(switchKey(id), JSON.stringify({ enabled }));
  if (id === 'downloads') store.audit('human', 'settings.mac-downloads', null, { enabled });
  else store.audit('human', 'settings.mac-folder', null, { id, enabled });
  return enabled;
}

export function updateMacDownloads(
  store: KeyWriter,
  change: Unchecked<Pick<MacDownloadsSettings, 'enabled'>>,
): boolean {
  return updateMacFolder(store, { id: 'downloads', enabled: change.enabled });
}

function folderById(id: unknown): MacFolderDef {
  const folder = MAC_FOLDERS.find((known) => known.id === id);
  if (!folder) throw new HttpError(400, 'Unbekannter Ordner');
  return folder;
}

/** The setting for Downloads has an older key, from before other folders were supported. */
function switchKey(id: MacFolderId): string {
  return id === 'downloads' ? 'settings:mac-downloads' : `settings:mac-folder:${id}`;
}

function unreadableHint(label: string): string {
  return `Der Ordner ist im Computer nicht lesbar. Erlaube Docker bzw. OrbStack unter Systemeinstellungen › Datenschutz & Sicherheit › Dateien und Ordner (${label}-Ordner) und prüf noch einmal.`;
}

function mountLetters(): string {
  return [...new Set(MAC_FOLDERS.map(({ mount }) => basename(mount).charAt('Mac-'.length)))].join('');
}
