/** The answers about project folders that a device gives to the hub. */

import type { MirrorStatus } from '@norv/shared/records/project';
import type { Manifest } from '../folders/index.ts';

export type FolderErrorCode = 'outside_roots' | 'not_found' | 'not_a_folder' | 'invalid' | 'too_large';

/** A refused request. The hub gets both the code and the German message. */
export class FolderError extends Error {
  override readonly name = 'FolderError';
  readonly code: FolderErrorCode;

  constructor(code: FolderErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export interface FolderInfo {
  /** The real, absolute path. */
  path: string;
  name: string;
  /** Null for a folder without a repository. */
  git: GitSummary | null;
  /** The texts of `.norv/PROJECT.md` and `.norv/MEMORY.md`, the second only together with the first. */
  projectMd: string | null;
  memoryMd: string | null;
}

export interface GitSummary {
  /** The address of `origin`, without credentials. */
  remote: string | null;
  branch: string | null;
  /** How many entries differ from the last commit. */
  changes: number;
}

export interface FolderList {
  /** Null lists the released folders themselves. */
  path: string | null;
  /** The folder above, unless that is not released. */
  parent: string | null;
  entries: { name: string; path: string; git: boolean }[];
}

/** The state of a person's repository. `ahead` and `behind` are as of the last fetch. */
export type GitState = Required<NonNullable<MirrorStatus['git']>>;

export interface FastForward {
  /** By how many commits the working copy moved on. */
  forwarded: number;
  state: GitState | null;
  /** Why it did not move, in German; null when there was nothing to do. */
  reason: string | null;
}

export interface Checkout {
  ok: boolean;
  reason: string | null;
}

/** Size in bytes, modification time in milliseconds, SHA-256 of the content, and whether the file is executable. */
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
}

/** One change that the hub asks a device to make. */
export interface WriteEntry {
  path: string;
  /** The content in base64; missing or null deletes the file. */
  b64?: string | null;
  /** Whether the file is executable. */
  x?: boolean;
  /** The hash that the device's file must still have; null: there must be no file; missing: anything. */
  expect?: string | null;
}

/** The outcome of each entry, by path. */
export interface WriteResult {
  written: string[];
  deleted: string[];
  /** The device's file had changed and stayed. Another version lies beside it, unless the entry was a deletion. */
  conflicts: string[];
  /** Refused or failed; nothing was changed. */
  skipped: string[];
}

/**
 * The hub's questions to a connected device about its project folders. `path` names the device's folder. Each request rejects
 * with the device's message when the device refuses it, does not answer in time or disconnects.
 */
export interface FolderRequests {
  folderInfo(path: string): Promise<FolderInfo>;
  folderList(path: string | null): Promise<FolderList>;
  mirrorManifest(path: string): Promise<Pick<DeviceManifest, 'files' | 'git'>>;
  /** A gzip-compressed tar archive; files that the device does not give out are missing in it. */
  mirrorPack(path: string, files: readonly string[]): Promise<Buffer>;
  mirrorWrite(path: string, entries: readonly WriteEntry[]): Promise<WriteResult>;
  /** The files in the folder's `.git`. */
  gitManifest(path: string): Promise<Manifest>;
  gitPack(path: string, files: readonly string[]): Promise<Buffer>;
  gitFastForward(path: string): Promise<FastForward>;
  /** A refused checkout is an answer with the reason, not a failure. */
  gitCheckout(path: string, branch: string): Promise<Checkout>;
  /** Replaces the list of folders whose changes the device reports. Never rejects. */
  watch(folders: readonly string[]): Promise<void>;
}
