import type { HistoryEntry } from './agent.ts';
import type { Timestamp } from './timestamp.ts';

const PROJECT_STATUSES = ['active', 'paused', 'done', 'archived'] as const;
export type ProjectStatus = (typeof PROJECT_STATUSES)[number];

/** The levels of the project tree: a root project and at most three levels below it. */
export const PROJECT_DEPTH_MAX = 4;

/** How many changes a project's history shows at first. */
export const HISTORY_SHOWN = 30;

/** How many files a project's page lists, the newest first. */
export const FILES_SHOWN = 500;

/** A project as defined by its project file, with calculated figures. */
export interface Project {
  id: string;
  workspaceId: string;
  parentId: string | null;
  slug: string;
  name: string;
  /** The goal in one sentence. Empty if there is none. */
  goal: string;
  /** The folder: relative to `projects/` in the data folder, or an absolute path on the device that contains it. */
  path: string;
  /** Whether the project lies in the data folder or in a person's own folder. */
  location: 'norv' | 'external';
  /** For a person's own folder: the device that contains it. Null means the daemon's machine. */
  deviceId: string | null;
  status: ProjectStatus;
  pinned: boolean;
  /** The position in the manual order. It may be a fraction, to lie between two others. */
  sortOrder: number;
  /** Whether its runs also receive the briefings of its parent projects. */
  inherits: boolean;
  lead: string | null;
  /** Further agents, without the lead. */
  members: string[];
  /** The project's own department. If it is null, the department is inherited from the parent or the lead. */
  departmentId: string | null;
  /** The error in the project file, or null. While there is one, the last valid state applies. */
  configError: string | null;
  /** Whether `configError` is about the project's whole folder, which is not where it was. */
  folderMissing?: boolean;
  /** The reason why changes aren't committed automatically. */
  gitWarning?: string | null;
  created: Timestamp;
  updated: Timestamp;
  lastUsed: Timestamp | null;
  /** The level in the tree, with 0 for a root project. */
  depth: number;
  /** The number of new or running tasks. */
  running: number;
  /** The number of waiting or blocked tasks. */
  waiting: number;
  /** This month's costs of all people together. */
  monthlyCostEur: number;
}

export interface ProjectFile {
  path: string;
  size: number;
  changed: Timestamp;
}

/** The result of checking a folder that is to be used for a project. */
export interface ProjectFolderCheck {
  path: string;
  name: string;
  /** The device of the folder. This field and `deviceName` are null for the daemon's machine. */
  deviceId: string | null;
  deviceName: string | null;
  /** The state of the git repository, or null if the folder isn't one. */
  git: { remote: string | null; branch: string | null; changes: number } | null;
  /** An existing project that this folder will belong to. `moves` tells that its folder was somewhere else before. */
  existing: { id: string | null; name: string; moves: boolean } | null;
  /** The project of this folder on another computer of the same person, which the device perhaps replaces. */
  elsewhere?: { name: string; deviceName: string };
}

/** The folders in one folder of a connected device. If `path` is null, these are the folders that the device shares. */
export interface ProjectFolderList {
  path: string | null;
  parent: string | null;
  entries: { name: string; path: string; git: boolean }[];
}

/** The mirror of a project folder that lies on another device. */
export interface MirrorStatus {
  /** The time of the last sync, or null if there was none. */
  syncedAt: Timestamp | null;
  /** The number of agents' changes that haven't reached the device yet. */
  pending: number;
  /** The number of `pending` changes that will still be copied, with a moved file as one. The device has refused the others. */
  waiting: number;
  /** The files that were changed on both sides, while an agent's version lies beside them. */
  conflicts: string[];
  online: boolean;
  syncing: boolean;
  error: string | null;
  /** `too_many_deletes` means that the person has to confirm the sync. */
  errorCode: 'too_many_deletes' | null;
  /** Some of the files that could not be copied, in either direction. `rejectedCount` is their total number. */
  rejected: string[];
  rejectedCount: number;
  /** Some parts of the mirror that never reach the device: what git ignores, and submodules. */
  stays: string[];
  /** Why the agents' changes had to wait at the last sync: another task was working, or git was busy on the device. */
  held: 'task' | 'git' | null;
  /** Some files that a program on the device had open when changes were last sent. The agents' changes to them wait. */
  open: string[];
  /** Whether the device is known to have a change that isn't here yet. */
  changing: boolean;
  /** Whether the device will never connect again, because it was revoked. */
  gone: boolean;
  /** Whether the device runs an old version that can't mirror. */
  outdated: boolean;
  /** Whether the device's empty folders are missing here: git knows none, and earlier releases don't list them. */
  lacksFolders: boolean;
  /** The state of git on the device at the last sync. */
  git: {
    branch: string | null;
    head: string | null;
    upstream: string | null;
    ahead: number;
    behind: number;
    dirty: boolean;
    remote?: string | null;
    /** Whether a rebase, a merge or another git command is open. Aborting it also undoes what was written meanwhile. */
    busy?: boolean;
  } | null;
}

/** A branch on which a task worked while the device holding the project was off. */
export interface NorvBranch {
  name: string;
  taskId: string;
  /** The agent's name. */
  agent: string;
  title: string;
  created: Timestamp;
  /** The time of the last push. It is only valid while `pushedSha` is the latest commit. */
  pushed: Timestamp | null;
  done: boolean;
  error: string | null;
  /** The page of the git host on which a pull request can be opened. */
  compareUrl?: string | null;
  /**
   * This field and the next five are internal: base branch, base commit, the daemon's commit, the remote, the pushed
   * commit, and when the task's clone was emptied.
   */
  base?: string;
  baseSha?: string | null;
  commitSha?: string | null;
  remote?: string | null;
  pushedSha?: string | null;
  emptied?: Timestamp | null;
}

export interface ProjectGitInfo {
  /** The address of the remote, without credentials. */
  remote: string | null;
  /** Whether the person has fixed the remote. Otherwise it is only suggested by the device. */
  remotePinned: boolean;
  /** The remote that the device reports, if it differs from the fixed one. */
  remoteOnMac: string | null;
  host: string | null;
  repo: string | null;
  /** The base branch. */
  branch: string;
  /** Whether tasks continue through git while the device is offline. */
  offlineGit: boolean;
  access: {
    using: 'github' | 'deploy-key' | null;
    prefer: 'auto' | 'deploy-key';
    githubConnected: boolean;
    githubPossible: boolean;
    /** The public part of the deploy key. */
    deployKey: string | null;
    /** The page of the git host on which the key can be added. */
    keysUrl: string | null;
  };
  /** The time of the last check of the access. Null if access or remote have changed since. */
  checkedAt: Timestamp | null;
  checkError: string | null;
  branches: NorvBranch[];
}

export interface ProjectDetails {
  project: Project;
  /** The parent projects, from the root down. */
  chain: { id: string; name: string }[];
  /** The whole project file. */
  projectMd: string;
  briefing: string;
  memory: string;
  /** The absolute path of the project's folder on the daemon's machine. */
  folder: string;
  /** The device that contains the folder, or null for the daemon's machine. */
  device: { id: string; name: string; online: boolean; mirror: MirrorStatus | null } | null;
  /** The files, most recently changed first. */
  files: ProjectFile[];
  history: HistoryEntry[];
}

/** A preview of merging one project into another. Paths are relative to the target's folder. */
export interface ProjectMergePreview {
  toProjectId: string;
  fromName: string;
  toName: string;
  /** The folder that receives the files. */
  folder: string;
  /** The number of tasks that move. `chats` is the number of chats. */
  tasks: number;
  chats: number;
  subprojects: { name: string; to: string }[];
  files: number;
  /** Some of the files, cleaned for display. */
  sample: string[];
  /** The number of symbolic links, which don't move. */
  links: number;
  /** The treatment of the memory: it is appended to the target's memory, stored as a separate file, or empty. */
  memory: 'append' | 'file' | 'none';
  /** The file that will contain the briefing, or null if the briefing is empty. */
  briefing: string | null;
  /** The number of files that git ignores. They stay in the archive. */
  ignored: number;
  /** Names of agents that become members of the target. */
  members: string[];
  /** The number of file names with invisible characters or direction marks. */
  unsafe: number;
  /** The checksum of everything that moves. If it has changed, the card is outdated. */
  check: string;
}

/** A department for agents and projects; two levels at most. */
export interface Department {
  id: string;
  name: string;
  /** An icon's name. */
  symbol: string;
  parentId: string | null;
  /** The lead in the organisation chart. It only applies while that agent belongs to exactly this department. */
  leadId?: string | null;
}

/** The result of one sync between a project and its folder on a device. */
export interface SyncResult {
  offline: boolean;
  /**
   * The number of files copied from the device. `pushed` counts those written to it, and `deleted` those removed here.
   */
  pulled: number;
  pushed: number;
  deleted: number;
  /** Those of the `pushed` files that were deleted on the device. Renamed files only count as written. */
  removed: string[];
  /** Paths that both sides had changed, and the `unkept` ones. */
  conflicts: string[];
  /** Those of the `conflicts` that an agent has deleted, or moved to another place, which has the earlier version. */
  movedAway?: string[];
  /** Whether the device has another folder than in the last sync, perhaps from a backup with older versions. */
  isOtherFolder?: boolean;
  /** Files that the device lacked and has again, because nothing tells whether a person has deleted them there. */
  returned?: string[];
  /** Files that the device has left as they were, because it had no room to keep their earlier versions. */
  unkept?: string[];
  /** The folder on the device with earlier versions of replaced and deleted files that existed nowhere else. */
  kept: { folder: string; paths: string[] } | null;
  /** The git refs in the mirror that keep what an agent has stashed or committed on another branch. */
  setAside: string[];
  /** The branches on which the agents worked and which the device has now, if either side has switched meanwhile. */
  switched?: { from: string; to: string };
  /** The number of commits by which the device's folder was fast-forwarded. */
  forwarded: number;
  error: string | null;
}
