/** The answers about project folders that a device gives to the hub. */

import type { MirrorStatus } from '@norv/shared/records/project';
import type { Manifest } from '../folders/index.ts';

export type FolderErrorCode =
  | 'outside_roots'
  | 'not_found'
  | 'not_a_folder'
  | 'invalid'
  | 'unreadable'
  | 'too_large'
  | 'git_failed'
  | 'git_busy';

/** A refused request. Its code and its German message are sent to the hub. */
export class FolderError extends Error {
  override readonly name = 'FolderError';
  readonly code: FolderErrorCode;

  constructor(code: FolderErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export interface FolderInfo {
  /** The folder's real, absolute path. */
  path: string;
  name: string;
  /** Null for a folder without a repository. */
  git: GitSummary | null;
  /** The texts of `.norv/PROJECT.md` and `.norv/MEMORY.md`. The second is read only if the first exists. */
  projectMd: string | null;
  memoryMd: string | null;
  /** See `folderIdentity`. Missing if the device runs an earlier release. */
  identity?: string;
}

export interface GitSummary {
  /** The address of `origin`, without credentials. */
  remote: string | null;
  branch: string | null;
  /** The number of files that differ from the last commit. */
  changes: number;
}

export interface FolderList {
  /** The listed folder. Null for the list of released folders. */
  path: string | null;
  /** The parent folder, or null if it is not released. */
  parent: string | null;
  entries: { name: string; path: string; git: boolean }[];
}

/** The state of a person's repository. `ahead` and `behind` are as of the last fetch. */
export type GitState = Required<NonNullable<MirrorStatus['git']>>;

export interface FastForward {
  /** The number of commits by which the working copy moved forward. */
  forwarded: number;
  state: GitState | null;
  /** A German text that says why the working copy did not move. Null if there was nothing to do. */
  reason: string | null;
}

export interface Checkout {
  ok: boolean;
  reason: string | null;
}

/** Size in bytes, modification time in milliseconds, SHA-256 of the content, and whether the owner may execute it. */
export type MirrorEntry = readonly [size: number, mtimeMs: number, hash: string, executable: boolean];

/**
 * The mirrored files of a folder by relative path. The object has no prototype, because a file may be called
 * `constructor` or `__proto__`.
 */
export type MirrorManifest = Record<string, MirrorEntry>;

/** The files and the repository of a device's project folder. */
export interface DeviceManifest {
  path: string;
  files: MirrorManifest;
  git: GitState | null;
  /** See `folderIdentity`. Missing if the device runs an earlier release. */
  identity?: string;
  /** Whether folders such as `out` are listed without a repository, too. Earlier releases skip them. */
  listsAll?: boolean;
  /**
   * The listed files and folders that the person's own rules ignore, or a repository around the folder or inside it.
   * Missing if the device runs an earlier release.
   */
  ignored?: string[];
  /** See `isOnOtherDisk`. Missing if the device runs an earlier release. */
  onOtherDisk?: boolean;
  /** The empty folders. Missing if the folder has a repository, or the device runs an earlier release. */
  emptyFolders?: string[];
}

/** A change that a device should make in its folder. */
export interface WriteEntry {
  path: string;
  /** The new content in base64. Null or missing: delete the file. */
  b64?: string | null;
  /** Whether the file is executable. */
  x?: boolean;
  /** The time of the last change to the hub's file. Missing if the hub runs an earlier release. */
  mtimeMs?: number;
  /** The hash that the device's file must still have. Null: the file must not exist. Missing: no condition. */
  expect?: string | null;
  /**
   * Whether the hub has the content of a deleted file under another name, so that the device need not keep it. A replaced
   * version is always kept: its other copy, such as that of a template, may be the next one that somebody fills in.
   */
  moved?: boolean;
  /**
   * The deepest folder above a deleted file or folder that the mirror still has, so that it stays on the device, too,
   * even if it is empty now. Missing: none, or the hub runs an earlier release.
   */
  keepsFolder?: string;
  /**
   * True: create a folder instead, unless something exists there. False: remove the folder if it is empty. Needs
   * `expect: null`, with which a device of an earlier release does nothing.
   */
  folder?: boolean;
}

/** The paths of the changes, by their outcome. */
export interface WriteResult {
  written: string[];
  deleted: string[];
  /**
   * The device's file had changed and was kept. The hub's version was saved beside it, unless the change was a
   * deletion.
   */
  conflicts: string[];
  /**
   * Those of the `conflicts` whose file had not changed, but could not be kept before its replacement. Missing if there
   * are none.
   */
  unkept?: string[];
  /** The files that an office program has open. They are unchanged, and the hub sends the changes again later. */
  open: string[];
  /** Refused or failed changes. The files are unchanged. */
  skipped: string[];
  /**
   * The folder with the person's earlier versions of replaced and deleted files, unless git has them. Missing if there
   * are none.
   */
  kept?: { folder: string; paths: string[] };
}

/**
 * The hub's requests to a connected device about its project folders. `path` names the folder on the device. A request
 * rejects with the device's message if the device refuses it, does not answer in time or disconnects.
 */
export interface FolderRequests {
  folderInfo(path: string): Promise<FolderInfo>;
  folderList(path: string | null): Promise<FolderList>;
  mirrorManifest(path: string): Promise<Omit<DeviceManifest, 'path'>>;
  /** Returns a gzip-compressed tar archive. Files that the device does not release are missing in it. */
  mirrorPack(path: string, files: readonly string[]): Promise<Buffer>;
  mirrorWrite(path: string, entries: readonly WriteEntry[]): Promise<WriteResult>;
  /** Lists the files in the folder's `.git`. */
  gitManifest(path: string): Promise<Manifest>;
  gitPack(path: string, files: readonly string[]): Promise<Buffer>;
  gitFastForward(path: string): Promise<FastForward>;
  /** Checks out a branch. A refusal is a normal answer with the reason, and does not reject. */
  gitCheckout(path: string, branch: string): Promise<Checkout>;
  /** Replaces the list of folders whose changes the device reports. Never rejects. */
  watch(folders: readonly string[]): Promise<void>;
}
